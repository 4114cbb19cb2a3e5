import { errorMessage } from '#base/error-message.ts';
import { textOf } from '#base/records.ts';
import type { OpEnvelope } from '#platform/operations/op-exec.ts';
import type { Json } from '../sandbox/runner-messages.ts';

const MAX_DEPTH = 1000;

export interface SizeLimits {
  /** Maximum length of one JSON string passed between a body and the host. */
  readonly maxTextLength: number;
  /** Memory budget in the host for one parsed value, and for all of an app's pending calls. */
  readonly maxParsedBytes: number;
}

export const DEFAULT_SIZE_LIMITS: SizeLimits = { maxTextLength: 64 * 1024 * 1024, maxParsedBytes: 200_000_000 };

/** Returns `undefined` for `undefined`. */
export function writeJson(value: unknown): Json | undefined {
  return JSON.stringify(value);
}

/**
 * Parses JSON from a body, within limits. The host walks values recursively, so very deep nesting would overflow its
 * stack, and millions of objects would exhaust its heap.
 */
export function readBounded(text: Json | undefined, { maxTextLength, maxParsedBytes }: SizeLimits): unknown {
  if (text === undefined) return undefined;
  const { depth, growth } = measure(text);
  if (text.length > maxTextLength || text.length + growth > maxParsedBytes) throw new Error('The value is too large.');
  if (depth > MAX_DEPTH) throw new Error('The value is nested too deeply.');
  return JSON.parse(text);
}

const QUOTE = 34;
const COMMA = 44;
const BACKSLASH = 92;
const OPEN_BRACKET = 91;
const CLOSE_BRACKET = 93;
const OPEN_BRACE = 123;
const CLOSE_BRACE = 125;

/**
 * The nesting depth of a JSON text, and an estimate of how many more bytes it takes once parsed (`{}` grows about
 * thirtyfold).
 */
export function measure(text: Json): { depth: number; growth: number } {
  let growth = 0;
  let depth = 0;
  let level = 0;
  let isInString = false;
  for (let at = 0; at < text.length; at++) {
    const code = text.charCodeAt(at);
    if (code === QUOTE) isInString = !isInString;
    else if (isInString) {
      if (code === BACKSLASH) at++;
    } else if (code === COMMA) growth += 20;
    else if (code === OPEN_BRACKET || code === OPEN_BRACE) {
      growth += 100;
      if (++level > depth) depth = level;
    } else if (code === CLOSE_BRACKET || code === CLOSE_BRACE) level--;
  }
  return { depth, growth };
}

/** Parses a run's result. Invalid input becomes a failure envelope. */
export function readEnvelope(text: Json, limits: SizeLimits): OpEnvelope {
  try {
    const envelope = readBounded(text, limits) as OpEnvelope;
    if (envelope.ok === true) return envelope;
    const { error, code, expected } = envelope;
    return {
      ok: false,
      error: textOf(error),
      ...(typeof code === 'string' && { code }),
      ...(expected === true && { expected }),
    };
  } catch (error) {
    return { ok: false, error: `The operation's result can't be used: ${errorMessage(error)}` };
  }
}
