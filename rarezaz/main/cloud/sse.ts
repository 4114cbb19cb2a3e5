// How the service streams: server-sent events whose data is JSON. What can't be read is passed over and never ends a stream.
import { isPlainRecord, parseJson } from '#base/records.ts';
import { piecesOf } from '#platform/runtime/transport/text-stream.ts';
import type { BuilderEvent, BuilderStreamItem } from '#rarezaz/shared/stream-relay.ts';

export interface SseEvent {
  readonly id: string | null;
  readonly data: unknown;
}

/** Fails when the connection breaks. */
export async function* sseEvents({ body }: Response): AsyncGenerator<SseEvent> {
  if (!body) return;
  for await (const frame of piecesOf(body, '\n\n')) {
    const lines = frame.split('\n');
    const data = parseJson(valuesOf('data:', lines).join('\n'));
    if (data !== undefined) yield { id: valuesOf('id:', lines).at(-1)?.trim() ?? null, data };
  }
}

const valuesOf = (field: string, lines: readonly string[]): string[] =>
  lines.filter(line => line.startsWith(field)).map(line => line.slice(field.length).trimStart());

/** The event's place in its turn. */
export const sseSeq = (id: string | null): number | null => (id !== null && /^-?\d+$/.test(id) ? Number(id) : null);

export async function* sseData(response: Response): AsyncGenerator<unknown> {
  for await (const { data } of sseEvents(response)) yield data;
}

/** The events of a turn, each with its place. */
export async function* sseItems<Event>(response: Response): AsyncGenerator<{ ev: Event; seq: number | null }> {
  for await (const { id, data } of sseEvents(response)) {
    if (isPlainRecord(data)) yield { ev: data as Event, seq: sseSeq(id) };
  }
}

/** A Builder's turn outlives its stream, so a broken connection only ends the reading. */
export async function* builderSse(response: Response): AsyncGenerator<BuilderStreamItem> {
  try {
    yield* sseItems<BuilderEvent>(response);
  } catch {
    // The page sees that no final event came, and attaches again.
  }
}
