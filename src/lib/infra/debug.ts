// Debug output by namespace, switched on with KIVO_DEBUG: "1", "*" or "true" for all, else a list of names.
import { sha256Hex } from './sha256.ts';

export interface Debug {
  (label: string, data?: unknown): void;
  readonly enabled: boolean;
}

/** Returns a logger factory for one value of KIVO_DEBUG. */
export function debugFactory(setting: string): (namespace: string) => Debug {
  const wanted = setting.trim();
  const all = ['1', '*', 'true'].includes(wanted);
  const named = new Set(wanted.split(/[\s,]+/).filter(Boolean));
  return namespace => {
    const enabled = all || named.has(namespace);
    const log = (label: string, data?: unknown) => {
      if (enabled) console.log(`[${namespace}] ${label}${data === undefined ? '' : ` ${asText(data)}`}`);
    };
    return Object.assign(log, { enabled });
  };
}

export const makeDebug = debugFactory(process.env.KIVO_DEBUG ?? '');

function asText(data: unknown): string {
  try {
    return JSON.stringify(data) ?? String(data);
  } catch {
    // A cycle or a BigInt.
    return String(data);
  }
}

/** A loggable fingerprint of a secret: enough to tell two apart without revealing either. */
export function redact(secret: string | null | undefined): string {
  if (!secret) return '<none>';
  return `len=${secret.length} sha=${sha256Hex(secret).slice(0, 8)}`;
}

/**
 * Removes a secret from outside text: `fetch` quotes an invalid header value, and some services echo a rejected key.
 */
export function withoutSecret(text: string, secret: string): string {
  const trimmed = secret.trim();
  if (trimmed === '' || text.length < trimmed.length) return text;
  return text.replace(new RegExp(trimmed.split('').map(characterPattern).join(''), 'g'), '[redacted]');
}

/** The length of the longest escape sequence that `withoutSecret` matches for one character. */
export const MAX_ESCAPE_LENGTH = String.raw`\\u002b`.length;

/** Matches a character as it is, or as JSON encoders escape it: twice, if a relay quotes the error of its own upstream. */
function characterPattern(character: string): string {
  const code = character.charCodeAt(0).toString(16).padStart(4, '0');
  const anyCase = code.replace(/[a-f]/g, digit => `[${digit}${digit.toUpperCase()}]`);
  const backslashes = '"/\\'.includes(character) ? '\\\\{0,3}' : '';
  return `(?:${backslashes}\\u${code}|\\\\{1,2}u${anyCase})`;
}
