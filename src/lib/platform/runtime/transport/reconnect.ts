import { isAbort } from './failure.ts';
import type { AgentStreamEvent, AgentStreamItem } from './transport.ts';

export const MAX_RECONNECTS = 6;
const defaultDelay = (attempt: number): number => Math.min(500 * attempt, 2000);

type Stream = AsyncIterable<AgentStreamItem>;

export interface ReconnectOptions {
  initial: () => Stream;
  /** Reopens the running turn's stream after the given sequence number. */
  reattach: (fromSeq: number) => Stream;
  /** Called for every event, including duplicates. */
  onEvent: (event: AgentStreamEvent) => void;
  signal?: AbortSignal | undefined;
  delayForAttempt?: ((attempt: number) => number) | undefined;
}

/**
 * Reads a turn to its end, reconnecting as needed. Throws only if the first stream is aborted or fails before any item.
 */
export async function streamWithReconnect(
  options: ReconnectOptions,
): Promise<{ sawTerminal: boolean; lastSeq: number }> {
  const { initial, reattach, onEvent, signal, delayForAttempt = defaultDelay } = options;
  let lastSeq = -1;
  let sawTerminal = false;
  let sawItem = false;
  let sawUnnumbered = false;

  async function consume(stream: Stream): Promise<void> {
    for await (const { ev, seq } of stream) {
      sawItem = true;
      if (seq !== null) lastSeq = Math.max(lastSeq, seq);
      else if (ev.type !== 'system' && ev.type !== 'session-renamed') sawUnnumbered = true;
      if (ev.type === 'done' || ev.type === 'error') sawTerminal = true;
      onEvent(ev);
      // The service may keep the connection open.
      if (sawTerminal) return;
    }
  }

  try {
    await consume(initial());
  } catch (error) {
    if (isAbort(error) || !sawItem) throw error;
  }
  // Content without sequence numbers can't be resumed.
  const mayReattach = () => !sawTerminal && !signal?.aborted && sawItem && (lastSeq >= 0 || !sawUnnumbered);
  for (let attempt = 1; attempt <= MAX_RECONNECTS && mayReattach(); attempt++) {
    await sleep(delayForAttempt(attempt), signal);
    if (signal?.aborted) break;
    try {
      await consume(reattach(lastSeq));
    } catch (error) {
      if (isAbort(error)) break;
    }
  }
  return { sawTerminal, lastSeq };
}

/** Resolves after the delay, or as soon as the signal aborts. */
export function sleep(ms: number, signal?: AbortSignal): Promise<void> {
  return new Promise(resolve => {
    if (signal?.aborted) {
      resolve();
      return;
    }
    const end = () => {
      clearTimeout(timer);
      signal?.removeEventListener('abort', end);
      resolve();
    };
    const timer = setTimeout(end, ms);
    signal?.addEventListener('abort', end);
  });
}
