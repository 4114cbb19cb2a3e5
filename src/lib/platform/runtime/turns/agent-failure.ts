import { ownField } from '#base/records.ts';
import type { Translator } from '#i18n/translator.ts';
import type { ToastVariant } from '../state/store.ts';
import type { AgentInvocationResult } from './agent-turn.ts';

/** By error code: the message key, and the fallback for runs without a translator. */
const TEXTS: Readonly<Record<string, readonly [key: string, text: string]>> = {
  agent_max_turns: [
    'agentMaxTurns',
    "The assistant couldn't finish this step. Please try again or simplify your request.",
  ],
  agent_tool_budget: [
    'agentToolBudget',
    'The assistant did too much work on this step and was stopped. Please narrow your request.',
  ],
  agent_request_budget: [
    'agentRequestBudget',
    'The assistant reached its request budget for this step. Please try again or simplify your request.',
  ],
  agent_stream_lost: [
    'agentStreamLost',
    'Connection lost while the assistant was working. Reopen this page to pick up the result.',
  ],
  agent_error: ['agentError', "The assistant ran into a problem and couldn't finish this step. Please try again."],
};

export function agentFailureToast(
  { error, errorCode = '' }: AgentInvocationResult,
  t: Translator | undefined,
): [message: string, variant: ToastVariant] {
  if (error === 'agent_busy') return [t?.('agentStillRunning') ?? 'Agent is still running', 'info'];
  const knownText = ownField(TEXTS, errorCode);
  return [knownText ? (t?.(knownText[0]) ?? knownText[1]) : `Agent error: ${error}`, 'error'];
}

/** The message key for a failed outcome. The "stream lost" text would wrongly tell the user to wait for a result. */
export function outcomeErrorKey(errorCode = ''): string {
  const [key] = (errorCode !== 'agent_stream_lost' && ownField(TEXTS, errorCode)) || ['agentError'];
  return key;
}
