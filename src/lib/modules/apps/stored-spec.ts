import { BoundedCache } from '#base/bounded-cache.ts';
import type { AppSpec } from '#platform/dsl/document/app-spec.ts';
import { parseStoredAppSpec } from '#platform/dsl/loading/load-spec.ts';

// Every operation call loads its app's document, so cache the last few, keyed by their stored text.
const parsed = new BoundedCache<AppSpec>(8);

/** Parses a stored document or throws its validation error. The result is shared and deeply frozen. */
export function readStoredSpec(text: string): AppSpec {
  const cached = parsed.get(text);
  if (cached) return cached;
  const spec = freezeDeep(parseStoredAppSpec(JSON.parse(text)));
  parsed.set(text, spec);
  return spec;
}

function freezeDeep<T>(value: T): T {
  if (typeof value !== 'object' || value === null || Object.isFrozen(value)) return value;
  for (const member of Object.values(value)) freezeDeep(member);
  return Object.freeze(value);
}
