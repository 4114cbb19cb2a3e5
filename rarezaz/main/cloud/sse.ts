// Parses the service's server-sent events, whose data is JSON. Malformed events are skipped.
import { isPlainRecord, parseJson } from '#base/records.ts';
import { splitStream } from '#platform/runtime/transport/text-stream.ts';
import type { BuilderEvent, BuilderStreamItem } from '#rarezaz/shared/stream-relay.ts';

export interface SseEvent {
  readonly id: string | null;
  readonly data: unknown;
}

/** Throws if the connection drops. */
export async function* sseEvents({ body }: Response): AsyncGenerator<SseEvent> {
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

export async function* sseData(response: Response): AsyncGenerator<unknown> {
  for await (const { data } of sseEvents(response)) yield data;
}

/** A turn's events with their sequence numbers. */
export async function* sseItems<Event>(response: Response): AsyncGenerator<{ ev: Event; seq: number | null }> {
  for await (const { id, data } of sseEvents(response)) {
    if (isPlainRecord(data)) yield { ev: data as Event, seq: sseSeq(id) };
  }
}

/** A Builder turn keeps running without its stream, so a dropped connection just ends the iteration. */
export async function* builderSse(response: Response): AsyncGenerator<BuilderStreamItem> {
  try {
    yield* sseItems<BuilderEvent>(response);
  } catch {
    // The page notices the missing final event and resubscribes.
  }
}
