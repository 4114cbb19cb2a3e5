import type { TitleHint } from '#platform/dsl/document/session.ts';

/** The input for naming a session, and who pays for it. */
export interface SessionNamingRequest {
  /** The app's owner. */
  readonly tenantId: string;
  readonly appId: string;
  readonly sessionId: string;
  /** Who pays when a model is asked. */
  readonly owner: { readonly kind: 'user' | 'public'; readonly id: string };
  readonly sponsored: boolean;
  readonly viewer: { readonly kind: 'user' | 'guest'; readonly id: string } | null;
  readonly planCode: string | null;
  readonly titleHint?: TitleHint | undefined;
  readonly context:
    | { readonly kind: 'prompt'; readonly text: string }
    | { readonly kind: 'fields'; readonly fields: Readonly<Record<string, unknown>> };
  readonly locale?: string | undefined;
  /** The name may be replaced later: it does not lock the session. */
  readonly preliminary?: boolean | undefined;
}

/** Asks a model for a title of the text. */
export type TitleStep = (request: SessionNamingRequest, contextText: string) => Promise<TitleOutcome>;
export type TitleOutcome =
  { readonly kind: 'named'; readonly name: string } | { readonly kind: 'skip' } | { readonly kind: 'error' };
