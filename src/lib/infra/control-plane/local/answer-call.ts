/*
 * Takes one JSON call from a body, dispatches it on the facade and writes the envelope back as
 * JSON, guarding both steps separately.
 */
import { errorMessage } from '#base/error-message.ts';
import { SerializedJson } from '#base/serialized-json.ts';
import { sanitizeError } from '#infra/errors.ts';
import type { OpEnvelope } from '#platform/operations/op-exec.ts';
import type { Json } from '../sandbox/runner-messages.ts';
import { readBounded, type SizeLimits } from './json-text.ts';
import type { OpFacade } from './op-executor.ts';

/** Handles one call from a body to the host, JSON in and JSON out. Never throws: errors become failure envelopes. */
export async function answerCall(
  facade: OpFacade,
  method: string,
  params: Json | undefined,
  limits: SizeLimits,
): Promise<Json> {
  let envelope: OpEnvelope;
  try {
    envelope = await facade.dispatch(method, readBounded(params, limits));
  } catch (error) {
    // Params that `readBounded` refuses as too large or too deep end up here too.
    envelope = { ok: false, error: errorMessage(error) };
  }
  try {
    // A `SerializedJson` value already holds JSON text, so it is spliced in without another parse
    // and write.
    const answer =
      envelope.ok && envelope.value instanceof SerializedJson
        ? `{"ok":true,"value":${envelope.value.text}}`
        : JSON.stringify(envelope);
    // The limit applies to the whole envelope text.
    return answer.length > limits.maxTextLength
      ? JSON.stringify({ ok: false, error: 'The answer is too large.' })
      : answer;
  } catch (error) {
    return JSON.stringify({ ok: false, error: sanitizeError('op-answer', error).message });
  }
}
