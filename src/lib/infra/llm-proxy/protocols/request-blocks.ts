// Reads the content blocks of a Messages request.
import { recordOf, recordsOf, textOf } from '#base/records.ts';
import type { Json } from './anthropic.ts';

/** The non-empty texts of a list's text blocks. */
export const blockTexts = (blocks: unknown): string[] =>
  recordsOf(blocks).flatMap(block => (block.type === 'text' && textOf(block.text)) || []);

function imageBlockToUrl(block: Json): string {
  const { type, media_type: mediaType, data, url } = recordOf(block.source);
  if (type === 'base64' && textOf(mediaType) && textOf(data)) return `data:${mediaType};base64,${data}`;
  return type === 'url' ? textOf(url) : '';
}

/** The URL of an image block, or those of the images inside a tool result. */
export function imageUrls(block: Json): string[] {
  const blocks = block.type === 'tool_result' ? recordsOf(block.content) : [block];
  return blocks.flatMap(each => (each.type === 'image' && imageBlockToUrl(each)) || []);
}

export const stringifyToolInput = (input: unknown): string => JSON.stringify(input ?? {});

/** OpenAI's tool results have no error flag, so the text has to say it. */
export function toolResultOutput({ content, is_error: isError }: Json): string {
  const text = typeof content === 'string' ? content : blockTexts(content).join('\n');
  return isError && !/^error\b/i.test(text) ? `Error: ${text}` : text;
}
