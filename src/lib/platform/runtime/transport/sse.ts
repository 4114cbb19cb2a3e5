// Server-sent events whose data is JSON. Malformed ones are skipped.
import { parseJson } from '#base/records.ts';
import { splitStream } from './split-stream.ts';

export interface SseEvent {
  readonly id: string | null;
  readonly data: unknown;
}

/** Throws if the connection drops. */
export async function* sseEvents(body: ReadableStream<Uint8Array> | null): AsyncGenerator<SseEvent> {
  if (!body) return;
  for await (const frame of splitStream(body, '\n\n')) {
    const lines = frame.split('\n');
    const data = parseJson(valuesOf('data:', lines).join('\n'));
    if (data !== undefined) yield { id: valuesOf('id:', lines).at(-1)?.trim() ?? null, data };
  }
}

const valuesOf = (field: string, lines: readonly string[]): string[] =>
  lines.filter(line => line.startsWith(field)).map(line => line.slice(field.length).trimStart());

/** The event's sequence number within its turn. */
export const sseSeq = (id: string | null): number | null => (id !== null && /^-?\d+$/.test(id) ? Number(id) : null);
