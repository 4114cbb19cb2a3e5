/** Counts code points, so that the cut never splits a surrogate pair. */
export function cutWithEllipsis(text: string, max: number): string {
  const characters = Iterator.from(text)
    .take(max + 1)
    .toArray();
  return characters.length <= max ? text : `${characters.slice(0, max - 1).join('')}…`;
}
