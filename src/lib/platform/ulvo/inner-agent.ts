// Serves the "agent.invoke" actions of a run without a window: starts each turn on the control plane and follows it to
// its end. Refusals are results; failures of the database and of the event stream are thrown.
import { errorMessage } from '#base/error-message.ts';
import { isPlainRecord, ownField, recordOf, textOf } from '#base/records.ts';
import { pickAppName } from '#i18n/localized.ts';
import { innerAgentSessionEntries } from '#infra/db/schema.ts';
import type { SelectedProvider } from '#infra/llm-proxy/providers/providers.ts';
import { selectProviderForSession } from '#infra/llm-proxy/providers/selection.ts';
import type { MeterContext } from '#infra/llm-proxy/tokens/tokens.ts';
import { createSession, getSession } from '#modules/apps/sessions/session-store.ts';
import { appendInnerAgentUserPrompt, hasAgentEntries, innerAgentSubpath } from '#modules/apps/sessions/transcripts.ts';
import { AGENT_MAX_TURNS_CAP, AGENT_MAX_TURNS_DEFAULT, type Agent } from '../dsl/document/agents.ts';
import type { AppSpec } from '../dsl/document/app-spec.ts';
import type { AgentInvokeParams } from '../operations/agent-invoke.ts';
import type { AgentFrame, ControlPlane, FrameStream } from '../operations/control-plane.ts';
import type { AgentInvokeRequest } from '../runtime/transport/transport.ts';
import type { AgentInvocationResult } from '../runtime/turns/agent-turn.ts';
import { type AvailableOperation, buildOperationDocs, resolveAgentAllowedOperationNames } from './agent-operations.ts';
import { getUlvoSkillsForInvocation } from './skills.ts';
import { buildInnerAgentSystemPrompt } from './system-prompt.ts';

export interface HeadlessSession {
  readonly tenantId: string;
  /** The one app whose invocations are served. */
  readonly scratchAppId: string;
  /** All turns run in this session, whichever one a request names. */
  readonly sessionId: string;
}

/**
 * What one backend serves: the session, the app document and the services that its turns need.
 */
export interface InnerAgentOptions extends HeadlessSession {
  readonly spec: AppSpec;
  readonly controlPlane: Pick<ControlPlane, 'startAgentInvoke' | 'subscribeAgentInvoke'>;
  readonly loadAvailableOperations: () => Promise<readonly AvailableOperation[]>;
  readonly meter?: MeterContext;
  readonly maxInvocations?: number;
  /**
   * Invocations made before this backend existed. They count towards the limit and are included in
   * `used()`.
   */
  readonly alreadyUsed?: number;
}

export interface InnerAgentBackend {
  (request: AgentInvokeRequest): Promise<AgentInvocationResult>;
  /** The number of invocations counted so far, failed ones included. */
  used(): number;
}

const ULVO_INNER_AGENT_MAX_INVOCATIONS = 10;

/**
 * `finalText` is part of every result, so a refusal carries an empty one.
 */
const refusal = (error: string): AgentInvocationResult => ({ ok: false, finalText: '', error });

/**
 * The count lives in this closure: all calls of one returned function share it, and a second
 * backend starts from its own `alreadyUsed`.
 */
export function buildUlvoInnerAgentBackend(options: InnerAgentOptions): InnerAgentBackend {
  // Rounded down and never negative: 2.7 gives 2, and -1 gives 0, which refuses every invocation.
  const limit = Math.max(0, Math.floor(options.maxInvocations ?? ULVO_INNER_AGENT_MAX_INVOCATIONS));
  let used = Math.max(0, Math.floor(options.alreadyUsed ?? 0));
  async function invokeAgent(request: AgentInvokeRequest): Promise<AgentInvocationResult> {
    // Checked before the count, so that a request for another app uses up nothing.
    if (request.appId !== options.scratchAppId) return refusal('ulvo-agent-scope-mismatch');
    if (used >= limit) return refusal(`ulvo_inner_agent_limit_reached:${limit}`);
    // Counted before the turn runs, with no await since the check, so that parallel calls cannot
    // both take the last place. A failed turn is not given back.
    used++;
    return runUlvoInnerAgentInvoke(options, request);
  }
  return Object.assign(invokeAgent, { used: () => used });
}

/** Throws if the id belongs to another tenant or app. */
export async function ensureUlvoInnerAgentSession({
  tenantId,
  scratchAppId,
  sessionId,
}: HeadlessSession): Promise<void> {
  if (await getSession(tenantId, scratchAppId, sessionId)) return;
  const session = {
    id: sessionId,
    kind: 'preview',
    name: 'Ulvo headless',
    nameLocked: true,
    userId: tenantId,
  } as const;
  await createSession(tenantId, scratchAppId, session);
}

/**
 * Refusals over the agent or its operations come first, before anything is written. From the
 * session on, a refusal can leave the session row behind.
 */
async function runUlvoInnerAgentInvoke(
  options: InnerAgentOptions,
  request: AgentInvokeRequest,
): Promise<AgentInvocationResult> {
  const { tenantId, scratchAppId, sessionId, spec, controlPlane } = options;
  const { agentName, prompt } = request;
  // Only own fields count: a name such as `constructor` would otherwise find an inherited member.
  const agent = ownField(spec.agents, agentName);
  if (!agent) return refusal(`Agent '${agentName}' not declared in app.spec.agents`);
  const available = await options.loadAvailableOperations();
  // The request's list replaces the agent's, they are not merged. An empty list grants no
  // operations, and so does the lack of both.
  const requested = request.allowedOperations ?? agent.allowedOperations ?? [];
  const allowed = resolveAgentAllowedOperationNames(requested, available);
  if (!allowed.ok) return refusal(allowed.error);

  await ensureUlvoInnerAgentSession(options);
  // Web search is a preference, not a condition: an agent with `web` may get a provider without
  // it, and its system prompt then says so.
  const provider = await selectProviderForSession({
    kind: 'inner',
    sessionId,
    prefer: { webSearch: agent.web === true },
  });
  if (!provider) return refusal('No inner-agent model provider is configured. Ask the administrator to add one.');

  const transcript = { sessionId, subpath: innerAgentSubpath(agentName) };
  const isConversation = agent.mode === 'main';
  const operationDocs = buildOperationDocs(allowed.names, available);
  // An agent outside a conversation is on its first turn each time, and the transcript is not
  // queried for it.
  const params: AgentInvokeParams = {
    ...turnParams(options, request, agent, provider),
    allowedOperations: allowed.names,
    ...(operationDocs && { operationDocs }),
    isFirstTurn: !isConversation || !(await hasAgentEntries(innerAgentSessionEntries, transcript)),
    skills: await getUlvoSkillsForInvocation(tenantId, agent.allowedSkills ?? []),
  };
  // Stored before the start, so that the prompt precedes whatever the agent writes in this turn.
  const anchor = isConversation ? await appendInnerAgentUserPrompt(transcript, prompt) : undefined;
  try {
    await controlPlane.startAgentInvoke(params);
  } catch (error) {
    // A replay would show a leftover anchor as the text of the next user entry.
    await anchor?.remove();
    const message = errorMessage(error);
    // The code is cut out of a longer text, so `HTTP 409: agent_busy` becomes `agent_busy`. Other
    // messages are passed on whole.
    return refusal(message.includes('agent_busy') ? 'agent_busy' : message);
  }
  // Outside the `try`: once the turn has started, a failing stream is thrown and the anchor stays.
  return followTurn(controlPlane.subscribeAgentInvoke(tenantId, scratchAppId, sessionId, agentName, -1));
}

/** The parameters that need no lookup. */
function turnParams(
  { tenantId, scratchAppId: appId, sessionId, spec, meter }: InnerAgentOptions,
  { agentName, prompt, binding, outputSchema, locale }: AgentInvokeRequest,
  { mode, persona, thinking, web = false, maxTurns = AGENT_MAX_TURNS_DEFAULT }: Agent,
  { id: providerId, model, supportsWebSearch: nativeWebSearch }: SelectedProvider,
): Omit<AgentInvokeParams, 'allowedOperations' | 'isFirstTurn' | 'skills'> {
  const appName = pickAppName(spec.meta, locale);
  // The spreads at the end leave a key out altogether when it does not apply, for instance when
  // `outputSchema` is not a plain record. `maxTurns` is capped whatever the document asks for.
  return {
    ctx: { tenantId, appId, sessionId },
    agentName,
    mode,
    prompt,
    systemPrompt: buildInnerAgentSystemPrompt({ persona, appName, web, nativeWebSearch, locale }),
    binding,
    maxTurns: Math.min(maxTurns, AGENT_MAX_TURNS_CAP),
    providerId,
    model,
    nativeWebSearch,
    ...(isPlainRecord(outputSchema) && { outputSchema }),
    ...(thinking && { effort: 'low' }),
    ...(web && { allowWeb: true }),
    ...(meter && { meter }),
  };
}

/**
 * Reduces the events of a turn to one result. Event types other than the three below are passed
 * over.
 */
async function followTurn(frames: FrameStream<AgentFrame>): Promise<AgentInvocationResult> {
  let bindingUpdates: AgentInvocationResult['bindingUpdates'];
  let failure: Pick<AgentInvocationResult, 'error' | 'errorCode'> | undefined;
  for await (const frame of frames) {
    const { type, updates, message, code } = recordOf(frame.event);
    // Replaces the earlier updates, without merging: of two binding events only the second is
    // returned.
    if (type === 'binding') bindingUpdates = recordOf(updates);
    // A later error replaces the earlier one together with its code, so a code never stands beside
    // another error's message.
    if (type === 'error') failure = { error: textOf(message), ...(textOf(code) && { errorCode: textOf(code) }) };
    // Leaving the loop also closes the stream's iterator. A stream that ends by itself gives the
    // same result.
    if (type === 'done') break;
  }
  // One error is enough for `ok: false`, even if `done` follows. Bindings received are returned in
  // either case.
  return { ok: !failure, finalText: '', ...failure, ...(bindingUpdates && { bindingUpdates }) };
}
