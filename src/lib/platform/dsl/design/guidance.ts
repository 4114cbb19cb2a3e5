/** Joins the lines of a guidance text for the Builder: a summary line, then dashed points. */
export function lines(...texts: string[]): string {
  return texts.join('\n');
}
