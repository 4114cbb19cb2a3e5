import { errorMessage } from '#base/error-message.ts';
import {
  loadSpecEnvelope,
  SpecEnvelopeUnsupportedError,
  type SpecLoadResult,
} from '#platform/dsl/loading/load-spec.ts';

export type LoadedDraft =
  | ({ readonly kind: 'loaded' } & SpecLoadResult)
  | { readonly kind: 'none' }
  /** Written for a newer host. */
  | { readonly kind: 'unsupported' }
  | { readonly kind: 'failed'; readonly message: string };

export function loadDraft(spec: unknown): LoadedDraft {
  if (spec === undefined || spec === null) return { kind: 'none' };
  try {
    return { kind: 'loaded', ...loadSpecEnvelope(spec) };
  } catch (error) {
    if (error instanceof SpecEnvelopeUnsupportedError) return { kind: 'unsupported' };
    return { kind: 'failed', message: errorMessage(error) };
  }
}
