import { failureOf } from '../transport/failure.ts';
import type { RuntimeTransport } from '../transport/transport.ts';

/** The minimum interval between `onText` calls. */
export const THROTTLE_MS = 80;

export type AiTextResult =
  { ok: true; text: string } | { ok: false; error: string; code?: string | undefined; status?: number | undefined };

/** Streams a generated text. Calls `onText` with the full text so far, throttled, and once at the end. */
export async function streamAiGenerate(options: {
  transport: RuntimeTransport;
  appId: string;
  sessionId?: string | undefined;
  params: Record<string, unknown>;
  onText: (text: string) => void;
}): Promise<AiTextResult> {
  const { transport, onText, ...request } = options;
  let text = '';
  let failure: AiTextResult | undefined;
  const reports = throttled(() => onText(text));
  try {
    for await (const frame of transport.streamAi(request)) {
      if (frame.t === 'delta') {
        text += frame.text;
        reports.request();
      } else if (frame.t === 'error') {
        failure = { ok: false, error: frame.error, code: frame.code };
      }
    }
  } catch (thrown) {
    const { message, code, status } = failureOf(thrown);
    failure ??= { ok: false, error: message || 'stream error', code, status };
  }
  reports.cancel();
  if (failure) return failure;
  const result = text.trim();
  if (result === '') {
    return { ok: false, error: 'The AI model returned an empty reply. Try again.', code: 'ai_empty' };
  }
  onText(text);
  return { ok: true, text: result };
}

/** A throttle that runs on the leading and the trailing edge. */
function throttled(run: () => void): { request(): void; cancel(): void } {
  let lastRun = Number.NEGATIVE_INFINITY;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const cancel = () => {
    clearTimeout(timer);
    timer = undefined;
  };
  const runNow = () => {
    cancel();
    lastRun = performance.now();
    run();
  };
  return {
    cancel,
    request() {
      const wait = lastRun + THROTTLE_MS - performance.now();
      if (wait <= 0) runNow();
      else timer ??= setTimeout(runNow, wait);
    },
  };
}
