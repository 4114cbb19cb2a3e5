// Drives a dialect's state machine with the frames of an upstream event stream. Unlike in standard SSE, every `data:`
// line is a frame of its own: event names and blank lines are ignored, and data lines are never joined.
import { errorMessage } from '#base/error-message.ts';
import { parseJson } from '#base/records.ts';
import { withoutSecret } from '#infra/debug.ts';
import { guardAnomalies, type OnAnomaly, type ProxyAnomalyKind } from '../usage/anomalies.ts';
import { dataOf, LineReader } from '../usage/event-lines.ts';
import { BlockWriter } from './block-writer.ts';

export interface SseStreamMachine {
  /** Whether the upstream has said why its message ends. If not, its stream may only end with the "[DONE]" marker. */
  readonly isFinished: boolean;
  onData(frame: unknown): void;
  /** Called at the "[DONE]" marker and at the end of the stream, but only until the message has ended. */
  finalize(): void;
}

export interface TranslationOptions {
  /** Stands in for the input tokens until the upstream reports them, at the end of its stream. */
  readonly inputEstimate?: number;
  readonly onAnomaly?: OnAnomaly;
  /** The provider's key, which is removed from every anomaly. */
  readonly secret?: string;
}

const MAX_QUOTED = 300;

/**
 * Transforms upstream bytes to Anthropic event bytes. Neither bad frames nor a throwing state machine fail the stream.
 */
export function createSseTranslator(
  createMachine: (writer: BlockWriter) => SseStreamMachine,
  { inputEstimate = 0, onAnomaly, secret = '' }: TranslationOptions = {},
): TransformStream<Uint8Array, Uint8Array> {
  const reported = new Set<ProxyAnomalyKind>();
  const reportOnce = guardAnomalies((kind, detail) => {
    if (reported.has(kind)) return;
    reported.add(kind);
    onAnomaly?.(kind, detail);
  });
  const quote = (payload: string) => withoutSecret(payload, secret).slice(0, MAX_QUOTED);

  const writer = new BlockWriter({ inputEstimate, onAnomaly: reportOnce });
  const machine = createMachine(writer);
  const drive = (step: () => void, payload?: string) => {
    try {
      if (!writer.hasEnded) step();
    } catch (error) {
      reportOnce('translator_crash', errorMessage(error) + (payload ? ` | payload: ${quote(payload)}` : ''));
    }
  };

  let sawDone = false;
  const lines = new LineReader(line => {
    const payload = dataOf(line);
    if (payload === '' || sawDone) return;
    sawDone = payload === '[DONE]';
    if (sawDone) return drive(() => machine.finalize());
    const frame = parseJson(payload);
    if (frame === undefined) reportOnce('bad_frame', quote(payload));
    else drive(() => machine.onData(frame), payload);
  });

  // One output chunk per input chunk: a chunk costs far more than an event does.
  const sendOutput = (controller: TransformStreamDefaultController<Uint8Array>) => {
    const output = writer.takeOutput();
    if (output !== '') controller.enqueue(Buffer.from(output));
  };
  return new TransformStream({
    transform(chunk, controller) {
      lines.write(chunk);
      sendOutput(controller);
    },
    flush(controller) {
      lines.end();
      drive(() => {
        if (!machine.isFinished) writer.error('the upstream ended its reply early');
        machine.finalize();
      });
      sendOutput(controller);
    },
  });
}
