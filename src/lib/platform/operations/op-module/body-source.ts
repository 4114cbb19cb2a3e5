/**
 * The text of a body that is both checked and run, so that the two can't differ. The line feed ends a comment on the
 * body's last line.
 */
export const buildOpFunctionSource = (body: string): string => `(${body}\n)`;
