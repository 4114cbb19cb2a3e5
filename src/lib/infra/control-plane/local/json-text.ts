import type { OpEnvelope } from '#platform/operations/op-exec.ts';
import type { Json } from '../sandbox/runner-messages.ts';
import { isTooLong } from '../sandbox/text-limit.ts';

const MAX_DEPTH = 1000;

/** Absent stays absent. */
export function writeJson(value: unknown): Json | undefined {
  return JSON.stringify(value);
}

/**
 * Parses what a body made. Everything behind the host walks its values recursively, so a text that is nested without
 * end would end the host.
 */
export function readBounded(text: Json | undefined): unknown {
  if (text === undefined) return undefined;
  if (isTooLong(text)) throw new Error('The value is too large.');
  if (isDeeperThan(text, MAX_DEPTH)) throw new Error('The value is nested too deeply.');
  return JSON.parse(text);
}

const QUOTE = 34;
const BACKSLASH = 92;

function isDeeperThan(text: Json, limit: number): boolean {
  if (text.length <= limit * 2) return false;
  let depth = 0;
  let isInText = false;
  for (let at = 0; at < text.length; at++) {
    const code = text.charCodeAt(at);
    if (code === QUOTE) isInText = !isInText;
    else if (isInText) {
      if (code === BACKSLASH) at++;
    } else if (code === 91 || code === 123) {
      if (++depth > limit) return true;
    } else if (code === 93 || code === 125) depth--;
  }
  return false;
}

/** The envelope of a run. Whatever the text turns out to be, an envelope comes out. */
export function readEnvelope(text: Json): OpEnvelope {
  try {
    const envelope = readBounded(text) as OpEnvelope;
    if (envelope.ok === true) return envelope;
    const { error, code, expected } = envelope;
    return {
      ok: false,
      error: typeof error === 'string' ? error : '',
      ...(typeof code === 'string' && { code }),
      ...(expected === true && { expected }),
    };
  } catch (error) {
    return { ok: false, error: `The operation's result can't be used: ${(error as Error).message}` };
  }
}
