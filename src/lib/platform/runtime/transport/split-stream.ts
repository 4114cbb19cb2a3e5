/** Room for an event that carries a whole document. */
const MAX_PIECE_CHARS = 16 * 1024 * 1024;

/**
 * Splits a text stream at a separator. An unterminated last piece may be truncated, so it is dropped unless `keepLast`
 * is set.
 */
export async function* splitStream(
  body: ReadableStream<Uint8Array>,
  separator: string,
  { keepLast = false }: { keepLast?: boolean } = {},
): AsyncGenerator<string> {
  const decoder = new TextDecoder();
  let rest = '';
  for await (const chunk of body) {
    const pieces = (rest + decoder.decode(chunk, { stream: true })).split(separator);
    rest = pieces.pop() ?? '';
    if (rest.length > MAX_PIECE_CHARS) throw new Error('The stream sent an event that is too large');
    yield* pieces;
  }
  if (keepLast) yield rest + decoder.decode();
}
