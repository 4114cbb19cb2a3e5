// Readers of the service's streams: server-sent events for agents, single `data:` lines for AI text.
import { fieldAt, parseJson } from '#base/records.ts';
import { toAgentEvent } from './agent-event.ts';
import { splitStream } from './split-stream.ts';
import { sseEvents, sseSeq } from './sse.ts';
import type { AgentStreamItem, AiStreamFrame } from './transport.ts';

/** Yields the events of an agent's turn. The caller decides from them whether the turn has ended. */
export async function* readAgentEvents(body: ReadableStream<Uint8Array> | null): AsyncGenerator<AgentStreamItem> {
  for await (const { id, data } of sseEvents(body)) {
    const ev = toAgentEvent(data);
    if (ev) yield { ev, seq: sseSeq(id) };
  }
}

/** Yields the frames of an AI text. Keeps reading after "done" until the stream ends. */
export async function* readAiFrames(body: ReadableStream<Uint8Array>): AsyncGenerator<AiStreamFrame> {
  for await (const line of splitStream(body, '\n')) {
    const frame = line.startsWith('data:') && toAiFrame(parseJson(line.slice('data:'.length)));
    if (frame) yield frame;
  }
}

/** Validates a parsed AI text frame. */
export function toAiFrame(frame: unknown): AiStreamFrame | undefined {
  const [kind, text] = [fieldAt(frame, 't'), fieldAt(frame, 'text')];
  if (kind === 'delta' && typeof text === 'string') return { t: 'delta', text };
  if (kind === 'error') {
    const [error, code] = [fieldAt(frame, 'error'), fieldAt(frame, 'code')];
    return {
      t: 'error',
      error: typeof error === 'string' ? error : 'stream error',
      code: typeof code === 'string' ? code : undefined,
    };
  }
  return kind === 'done' ? { t: 'done' } : undefined;
}
