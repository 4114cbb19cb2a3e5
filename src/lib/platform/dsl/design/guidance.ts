/** Guidance for the Builder is written line by line: a first line on the whole, then points beginning with a dash. */
export function lines(...texts: string[]): string {
  return texts.join('\n');
}
