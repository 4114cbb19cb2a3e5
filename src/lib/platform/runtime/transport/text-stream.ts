// Parsers for the service's streams: server-sent events for agents, single `data:` lines for AI text.
import { fieldAt, parseJson } from '#base/records.ts';
import { toAgentEvent } from './agent-event.ts';
import type { AgentStreamItem, AiStreamFrame } from './transport.ts';

type Body = ReadableStream<Uint8Array>;

/** Room for an event that carries a whole document. */
const MAX_PIECE_CHARS = 16 * 1024 * 1024;

/** Yields the events of an agent's turn. The caller decides from them whether the turn has ended. */
export async function* readAgentEvents(body: Body): AsyncGenerator<AgentStreamItem> {
  for await (const frame of splitStream(body, '\n\n')) {
    const lines = frame.split('\n');
    const ev = toAgentEvent(parseJson(fieldOf(lines, 'data:')));
    if (ev) yield { ev, seq: toNumber(fieldOf(lines, 'id:')) };
  }
}

/** Yields the frames of an AI text. Keeps reading after "done" until the stream ends. */
export async function* readAiFrames(body: Body): AsyncGenerator<AiStreamFrame> {
  for await (const line of splitStream(body, '\n')) {
    const frame = toAiFrame(parseJson(fieldOf([line], 'data:')));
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

/**
 * Splits a text stream at a separator. An unterminated last piece may be truncated, so it is dropped unless `keepLast`
 * is set.
 */
export async function* splitStream(
  body: Body,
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

const fieldOf = (lines: string[], field: string): string | undefined =>
  lines
    .find(line => line.startsWith(field))
    ?.slice(field.length)
    .trim();

const toNumber = (text: string | undefined): number | null =>
  text && Number.isFinite(Number(text)) ? Number(text) : null;
