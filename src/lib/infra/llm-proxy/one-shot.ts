// A single metered model call from inside the service: provider, credit preflight, token, request, revocation.
import { randomUUID } from 'node:crypto';
import { fieldAt, recordsOf } from '#base/records.ts';
import type { CreditOwner } from '#modules/credits/ledger.ts';
import { preflightTurn } from '#modules/credits/turns.ts';
import { readErrorText } from '../limited-body.ts';
import { ownerFromContext } from './credit-gate.ts';
import { handleLlmProxyRequest } from './handler.ts';
import type { Json } from './protocols/anthropic.ts';
import type { ProviderPool } from './providers/providers.ts';
import { selectProviderForSession } from './providers/selection.ts';
import { type MeterContext, mintAgentLlmToken, releaseAgentLlmToken } from './tokens/tokens.ts';

export interface Payer {
  readonly owner: { readonly kind: MeterContext['ownerKind']; readonly id: string };
  readonly sponsored: boolean;
  readonly viewer: CreditOwner | null;
  readonly planCode: string | null;
  /** Set if the call is part of an agent's turn, whose usage it then joins. */
  readonly conversationTurnId?: string | undefined;
}

export interface OneShotScope {
  /** Asked in order until one has a provider. */
  readonly pools: readonly ProviderPool[];
  /** The session key of the provider affinity. */
  readonly sessionId: string;
  readonly appId: string;
  readonly agentName: string;
  readonly payer: Payer;
}

export interface OneShotCall {
  /** Sends a Messages request without thinking. `request` holds the members that follow `max_tokens`. */
  send(maxTokens: number, request: Json): Promise<Response>;
  /** Revokes the call's token and never throws. The caller must run it, whatever the outcome. */
  release(): Promise<void>;
}

const MAX_REQUESTS = 2;

export const ownerFor = ({ owner }: Pick<Payer, 'owner'>): CreditOwner =>
  ownerFromContext({ ownerKind: owner.kind, ownerId: owner.id });

/** A refusal mints no token. */
export async function openOneShotCall(scope: OneShotScope): Promise<OneShotCall | 'no_provider' | 'no_credit'> {
  const { pools, payer, ...binding } = scope;
  const picked = await pickProviderFromPools(pools, binding.sessionId);
  if (!picked) return 'no_provider';
  const { id: providerId, model } = picked.provider;

  const { owner, viewer, sponsored, planCode, conversationTurnId } = payer;
  const turn = { reason: 'inner', model, planCode, sponsored, modelTier: 'basic' } as const;
  if (!(await preflightTurn({ ...turn, owner: ownerFor(payer) })).ok) return 'no_credit';

  const meterContext: MeterContext = {
    ...turn,
    ownerKind: owner.kind,
    ownerId: owner.id,
    ...(viewer && { viewerKind: viewer.kind, viewerId: viewer.id }),
    conversationTurnId: conversationTurnId || randomUUID(),
  };
  const bound = { ...binding, agentKind: picked.pool, providerId, maxRequests: MAX_REQUESTS, meterContext };
  const { token } = await mintAgentLlmToken(bound);
  return {
    send: (maxTokens, request) =>
      send(token, { model, max_tokens: maxTokens, thinking: { type: 'disabled' }, ...request }),
    release: () => releaseAgentLlmToken(token),
  };
}

async function pickProviderFromPools(pools: readonly ProviderPool[], sessionId: string) {
  for (const pool of pools) {
    const provider = await selectProviderForSession({ kind: pool, sessionId });
    if (provider) return { pool, provider };
  }
  return undefined;
}

function send(token: string, body: Json): Promise<Response> {
  const headers = { 'content-type': 'application/json', 'anthropic-version': '2023-06-01', 'x-api-key': token };
  // The gateway only looks at the path.
  const url = 'https://gateway.invalid/v1/messages';
  return handleLlmProxyRequest(new Request(url, { method: 'POST', headers, body: JSON.stringify(body) }));
}

/** The content blocks of a reply, or null for an error status. Throws if the body is not JSON. */
export async function readContentBlocks(reply: Response): Promise<Json[] | null> {
  if (reply.ok) return recordsOf(fieldAt(await reply.json(), 'content'));
  // Read all the same: that frees the connection and counts the request in the provider's usage.
  await readErrorText(reply);
  return null;
}
