// Maps a whole Responses reply to an Anthropic message. The stream machine shares these rules.
import { fieldAt, recordsOf, textOf } from '#base/records.ts';
import {
  type AnthropicMessage,
  type ContentBlock,
  type Json,
  parseToolArguments,
  type SearchResult,
  type StopReason,
  toAnthropicMessage,
} from './anthropic.ts';
import { packReasoningSignature } from './reasoning-signature.ts';

/**
 * An incomplete reply doesn't count as failed: it is mapped like any other, and its stop reason
 * tells how it ended.
 */
export const isFailedResponse = (reply: Json): boolean => reply.status === 'failed';

export function responsesResponseToAnthropic(reply: Json): AnthropicMessage {
  // Collected before the items are mapped, since a search usually precedes the message that cites
  // its results.
  const results = citationResults(annotationsOf(reply));
  const content: ContentBlock[] = [];
  // The number of blocks so far makes fallback ids unique. A search without an id at the start
  // becomes `srvtoolu_0`; it adds two blocks, so the next item has position 2.
  for (const item of recordsOf(reply.output)) content.push(...mapItem(item, content.length, results));
  const hasFunctionCall = content.some(block => block.type === 'tool_use');
  return toAnthropicMessage(reply, content, responsesStopReason(reply, hasFunctionCall));
}

function mapItem(item: Json, position: number, results: SearchResult[]): ContentBlock[] {
  switch (item.type) {
    case 'reasoning': {
      // The signature carries the encrypted reasoning through the client, so that a later request
      // can unpack it and send it back.
      const signature = packReasoningSignature(item.id, item.encrypted_content);
      return [{ type: 'thinking', thinking: summaryText(item), signature }];
    }
    case 'message': {
      const text = textParts(item)
        .map(part => textOf(part.text))
        .join('');
      return text ? [{ type: 'text', text }] : [];
    }
    case 'web_search_call': {
      // Both blocks need the same id, which ties the result to its search.
      const id = textOf(item.id) || `srvtoolu_${position}`;
      return [
        { type: 'server_tool_use', id, name: 'web_search', input: searchInput(item) },
        { type: 'web_search_tool_result', tool_use_id: id, content: results },
      ];
    }
    case 'function_call':
      return [
        { type: 'tool_use', id: callId(item), name: textOf(item.name), input: parseToolArguments(item.arguments) },
      ];
    default:
      return [];
  }
}

/**
 * Empty entries are skipped, so they leave no stray blank lines between paragraphs.
 */
const summaryText = (item: Json): string =>
  recordsOf(item.summary)
    .flatMap(entry => textOf(entry.text) || [])
    .join('\n\n');

const textParts = (item: Json): Json[] => recordsOf(item.content).filter(part => part.type === 'output_text');

/**
 * A function's output refers to `call_id`, so the item's own id is only a fallback. Empty if both
 * are missing.
 */
export const callId = (item: Json): string => textOf(item.call_id) || textOf(item.id);

export const searchInput = (item: Json): Json => ({ query: textOf(fieldAt(item, 'action', 'query')) });

export const annotationsOf = (reply: Json): Json[] =>
  recordsOf(reply.output)
    .filter(item => item.type === 'message')
    .flatMap(textParts)
    .flatMap(part => recordsOf(part.annotations));

/** The first citation of each URL. A reply doesn't say which search found what, so every search gets them all. */
export function citationResults(annotations: readonly Json[]): SearchResult[] {
  // A map keeps insertion order, so the results follow the order of first citation.
  const results = new Map<string, SearchResult>();
  for (const annotation of annotations.filter(({ type }) => type === 'url_citation')) {
    const url = textOf(annotation.url);
    // A later citation of the same URL changes nothing, even with another title. One without a
    // title shows its URL.
    if (url) results.getOrInsert(url, { type: 'web_search_result', url, title: textOf(annotation.title) || url });
  }
  return [...results.values()];
}

/** A function call of an incomplete reply was cut off, so it must not run. */
export function responsesStopReason(reply: Json, hasFunctionCall: boolean): StopReason {
  // Any status but "incomplete" lands here, including a missing one, as when a stream breaks off
  // without a final reply.
  if (reply.status !== 'incomplete') return hasFunctionCall ? 'tool_use' : 'end_turn';
  return fieldAt(reply, 'incomplete_details', 'reason') === 'max_output_tokens' ? 'max_tokens' : 'end_turn';
}
