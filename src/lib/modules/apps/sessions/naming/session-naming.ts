// Generates a session's title from its first meaningful input.

import { errorMessage } from '#base/error-message.ts';
import { ownField } from '#base/records.ts';
import { makeDebug } from '#infra/debug.ts';
import { evaluate } from '#platform/dsl/expression/evaluate.ts';
import { HOST_STEPS } from '#platform/dsl/expression/work.ts';
import { nameSessionIfUnlocked, sessionAcceptsAutoName } from '../session-names.ts';
import { getSessionState } from '../session-state.ts';
import type { SessionNamingRequest, TitleStep } from './types.ts';

const MAX_CONTEXT = 2000;

const debug = makeDebug('session-naming');

/** Imported lazily: a desktop host passes its own step and never loads the gateway. */
const viaGateway: TitleStep = async (request, contextText) =>
  (await import('./name-via-llm.ts')).nameTextViaLlm(request, contextText);

/** Never throws: if naming fails, the session keeps its name and the result is null. */
export async function runSessionNaming(
  request: SessionNamingRequest,
  { llm = viaGateway }: { readonly llm?: TitleStep } = {},
): Promise<{ name: string | null }> {
  try {
    return { name: await findName(request, llm) };
  } catch (error) {
    debug('naming failed', errorMessage(error));
    return { name: null };
  }
}

async function findName(request: SessionNamingRequest, llm: TitleStep): Promise<string | null> {
  const { tenantId, sessionId, context, preliminary = false } = request;
  if (!(await sessionAcceptsAutoName(tenantId, sessionId))) return null;

  const own = await nameByExpression(request);
  if (own !== null) return own;

  const text = buildContextText(request);
  if (text === '') return null;
  const outcome = await llm(request, text);
  if (outcome.kind === 'named') return nameSessionIfUnlocked(tenantId, sessionId, outcome.name, !preliminary);
  // Fall back to the prompt, unlocked, so that a later model call can replace it.
  if (outcome.kind === 'error' && context.kind === 'prompt') {
    return nameSessionIfUnlocked(tenantId, sessionId, context.text, false);
  }
  return null;
}

async function nameByExpression({ tenantId, sessionId, titleHint }: SessionNamingRequest): Promise<string | null> {
  const expression = titleHint?.expression?.trim();
  if (!expression) return null;
  const state = await getSessionState(tenantId, sessionId);
  const name = evaluate(expression, { state, collection: {}, __phase: 'dispatch' }, HOST_STEPS);
  return typeof name === 'string' ? nameSessionIfUnlocked(tenantId, sessionId, name) : null;
}

/** The model's input: the prompt, or only the parameters that the app's author listed. Empty if there is none. */
export function buildContextText({ context, titleHint }: SessionNamingRequest): string {
  if (context.kind === 'prompt') return context.text.replace(/\s+/g, ' ').trim().slice(0, MAX_CONTEXT);
  const lines = (titleHint?.from ?? []).flatMap(name => {
    const text = asText(ownField(context.fields, name));
    return text.trim() === '' ? [] : `${name}: ${text}`;
  });
  return lines.join('\n').slice(0, MAX_CONTEXT);
}

const asText = (value: unknown): string =>
  ['string', 'number', 'boolean'].includes(typeof value) ? String(value) : '';
