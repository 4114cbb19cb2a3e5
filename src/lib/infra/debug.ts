// Debug output by namespace, switched on with KIVO_DEBUG: "1", "*" or "true" for all, else a list of names.
import { createHash } from 'node:crypto';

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
    return String(data);
  }
}

/** A loggable fingerprint of a secret: enough to tell two apart without revealing either. */
export function redact(secret: string | null | undefined): string {
  if (!secret) return '<none>';
  return `len=${secret.length} sha=${createHash('sha256').update(secret).digest('hex').slice(0, 8)}`;
}
