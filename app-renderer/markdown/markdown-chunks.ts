/** Every chunk costs a parser of its own. */
const MIN_CHUNK_LENGTH = 500;

/** A link definition or footnote, which other blocks refer to. */
const DEFINITION = /^ {0,3}\[[^\]\n]+\]:/m;
/** A fence inside a list item is indented, and so is its content, where no chunk starts anyway. */
const OPENING_FENCE = /^(`{3,}(?=[^`]*$)|~{3,})/;
const CLOSING_FENCE = /^ {0,3}(`{3,}|~{3,})\s*$/;
/** After a blank line, any line but an indented one or a list item starts a new top-level block. */
const TOP_LEVEL_START = /^(?!\s|[-+*]\s|\d+[.)]\s)./;

/** Splits Markdown between top-level blocks, into chunks that render apart as they do together. */
export function markdownChunks(text: string, minLength = MIN_CHUNK_LENGTH): string[] {
  if (text.length <= minLength || DEFINITION.test(text)) return [text];
  const chunks: string[] = [];
  let chunk = '';
  let fence: string | undefined;
  let afterBlank = false;
  for (const line of text.split(/(?<=\n)/)) {
    if (!fence && afterBlank && chunk.length >= minLength && TOP_LEVEL_START.test(line)) {
      chunks.push(chunk);
      chunk = '';
    }
    chunk += line;
    afterBlank = line.trim() === '';
    if (!fence) fence = OPENING_FENCE.exec(line)?.[1];
    else if (CLOSING_FENCE.exec(line)?.[1]?.startsWith(fence)) fence = undefined;
  }
  return [...chunks, chunk];
}
