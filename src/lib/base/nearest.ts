const MAX_LENGTH = 50;

/** The name that a writer most likely meant, if any comes close: "bindTo" for "bindto", "description" for "desc". */
export function nearest(written: string, names: readonly string[]): string | undefined {
  const wanted = written.toLowerCase();
  if (wanted.length < 2 || wanted.length > MAX_LENGTH) return undefined;
  // Short words are close to others by chance: "row" to "now".
  const limit = Math.min(Math.ceil(wanted.length / 3), Math.max(0, wanted.length - 3));
  const distances = names.map(name => {
    const known = name.toLowerCase();
    const isShort = wanted.length > 2 && known.startsWith(wanted);
    return isShort ? Math.min(limit, known.length - wanted.length) : editDistance(wanted, known);
  });
  const least = Math.min(...distances);
  return least <= limit ? names[distances.indexOf(least)] : undefined;
}

/** "did you mean …?", or another help where no name comes close. */
export function suggest(written: string, names: readonly string[], otherwise: string): string {
  const meant = nearest(written, names);
  return meant === undefined ? otherwise : `did you mean "${meant}"?`;
}

/** The number of letters to insert, delete or replace, and of neighbours to swap. */
function editDistance(a: string, b: string): number {
  let above: number[] = [];
  let row = Array.from({ length: b.length + 1 }, (_, index) => index);
  for (const [i, letter] of [...a].entries()) {
    const next = [i + 1];
    for (let j = 0; j < b.length; j++) {
      const isSwap = letter === b[j - 1] && a[i - 1] === b[j];
      const swapped = isSwap ? (above[j - 1] ?? 0) + 1 : Number.POSITIVE_INFINITY;
      const replaced = (row[j] ?? 0) + (letter === b[j] ? 0 : 1);
      next.push(Math.min((next[j] ?? 0) + 1, (row[j + 1] ?? 0) + 1, replaced, swapped));
    }
    [above, row] = [row, next];
  }
  return row[b.length] ?? 0;
}
