/**
 * The source that is both validated and executed, so the two can't differ. The newline terminates a comment on the
 * body's last line.
 */
export const buildOpFunctionSource = (body: string): string => `(${body}\n)`;
