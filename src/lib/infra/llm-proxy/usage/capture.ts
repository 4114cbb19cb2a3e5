// Reads the token usage of an Anthropic reply while its body passes through to the client.
import { isPlainRecord, parseJson, recordOf, textOf } from '#base/records.ts';
import type { TokenUsage } from '#modules/credits/meter.ts';
import { debug } from '../providers/debug.ts';
import { dataOf, isEventStream, LineReader } from './event-lines.ts';

export interface ReplyUsage extends TokenUsage {
  /** Empty if the reply doesn't name it. */
  model: string;
}

interface BodyReader {
  write(chunk: Uint8Array): void;
  end(): void;
}

/** In characters. */
const MAX_JSON_BUFFER = 4 * 1024 * 1024;

/**
 * Passes `body` on unchanged. `onComplete` runs once the client has read the message or the body to its end, and never
 * if it leaves earlier. The body ends when `onComplete` has settled.
 */
export function captureUsageStream(
  body: ReadableStream<Uint8Array>,
  contentType: string | null,
  onComplete: (usage: ReplyUsage) => Promise<unknown>,
): ReadableStream<Uint8Array> {
  const usage: ReplyUsage = { inputTokens: 0, outputTokens: 0, cacheReadTokens: 0, cacheWriteTokens: 0, model: '' };
  let completion: Promise<unknown> | undefined;
  const complete = () => {
    completion ??= onComplete(usage).catch(error => debug('usage callback failed', String(error)));
    return completion;
  };
  const reader = isEventStream(contentType) ? sseReader(usage, complete) : jsonReader(usage);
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
        await complete();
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

const MESSAGE_STOP = 'message_stop';

const sseReader = (usage: ReplyUsage, onStop: () => void): BodyReader =>
  new LineReader(
    line => {
      const event = recordOf(parseJson(dataOf(line)));
      if (event.type === MESSAGE_STOP) onStop();
      else mergeUsage(usage, isPlainRecord(event.message) ? event.message : event);
    },
    ['"usage"', `"${MESSAGE_STOP}"`],
  );

function jsonReader(usage: ReplyUsage): BodyReader {
  const decoder = new TextDecoder();
  let json = '';
  return {
    write(chunk) {
      if (json.length < MAX_JSON_BUFFER) json += decoder.decode(chunk, { stream: true });
    },
    end: () => mergeUsage(usage, recordOf(parseJson(json))),
  };
}

/** Counts are cumulative, so later ones replace earlier ones. The output count never goes down. */
function mergeUsage(usage: ReplyUsage, message: Readonly<Record<string, unknown>>): void {
  usage.model ||= textOf(message.model);
  const counts = recordOf(message.usage);
  const countOr = (count: unknown, previous: number) => (Number.isFinite(count) ? (count as number) : previous);
  usage.inputTokens = countOr(counts.input_tokens, usage.inputTokens);
  usage.outputTokens = Math.max(countOr(counts.output_tokens, 0), usage.outputTokens);
  usage.cacheReadTokens = countOr(counts.cache_read_input_tokens, usage.cacheReadTokens);
  usage.cacheWriteTokens = countOr(counts.cache_creation_input_tokens, usage.cacheWriteTokens);
}
