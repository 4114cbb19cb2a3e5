// Reads the token usage of an Anthropic reply while its body passes through to the client.
import { fieldAt, parseJson, recordOf } from '#base/records.ts';
import type { TokenUsage } from '#modules/credits/meter.ts';
import { debug } from '../providers/debug.ts';
import { dataOf, isEventStream, LineReader } from './event-lines.ts';

interface BodyReader {
  write(chunk: Uint8Array): void;
  end(): void;
}

/** In characters. */
const MAX_JSON_BUFFER = 4 * 1024 * 1024;

/**
 * Passes `body` on unchanged. Once the client has read all of it, `onComplete` runs, and the body ends when that has
 * settled. It never runs for a body that fails or is cancelled.
 */
export function captureUsageStream(
  body: ReadableStream<Uint8Array>,
  contentType: string | null,
  onComplete: (usage: TokenUsage) => Promise<unknown>,
): ReadableStream<Uint8Array> {
  const usage: TokenUsage = { inputTokens: 0, outputTokens: 0, cacheReadTokens: 0, cacheWriteTokens: 0 };
  const reader = isEventStream(contentType)
    ? new LineReader(line => parseSseLine(usage, line), '"usage"')
    : jsonReader(usage);
  const source = body.getReader();
  let isCancelled = false;
  return new ReadableStream(
    {
      async pull(controller) {
        const { done, value } = await source.read();
        // Cancelling also ends a pending read with `done`.
        if (isCancelled) return;
        if (!done) {
          controller.enqueue(value);
          reader.write(value);
          return;
        }
        reader.end();
        await onComplete(usage).catch(error => debug('usage callback failed', String(error)));
        if (!isCancelled) controller.close();
      },
      cancel(reason) {
        isCancelled = true;
        return source.cancel(reason);
      },
    },
    // No read-ahead, so that reaching the source's end means that the client has reached it too.
    { highWaterMark: 0 },
  );
}

function parseSseLine(usage: TokenUsage, line: string): void {
  const event = parseJson(dataOf(line));
  mergeUsage(usage, fieldAt(event, 'message', 'usage') ?? fieldAt(event, 'usage'));
}

function jsonReader(usage: TokenUsage): BodyReader {
  const decoder = new TextDecoder();
  let json = '';
  return {
    write(chunk) {
      if (json.length < MAX_JSON_BUFFER) json += decoder.decode(chunk, { stream: true });
    },
    end: () => mergeUsage(usage, fieldAt(parseJson(json), 'usage')),
  };
}

/** Counts are cumulative, so later ones replace earlier ones. The output count never goes down. */
function mergeUsage(usage: TokenUsage, reported: unknown): void {
  const counts = recordOf(reported);
  const countOr = (count: unknown, previous: number) => (Number.isFinite(count) ? (count as number) : previous);
  usage.inputTokens = countOr(counts.input_tokens, usage.inputTokens);
  usage.outputTokens = Math.max(countOr(counts.output_tokens, 0), usage.outputTokens);
  usage.cacheReadTokens = countOr(counts.cache_read_input_tokens, usage.cacheReadTokens);
  usage.cacheWriteTokens = countOr(counts.cache_creation_input_tokens, usage.cacheWriteTokens);
}
