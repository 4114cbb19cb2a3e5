/*
 * Checks the pure functions behind the agent views with hand-made activities and messages, without
 * a store or React.
 */
import { expect, test } from 'vitest';
import type { AgentMessage } from '#platform/runtime/state/store.ts';
import { agentRoster, elapsedLabel, groupByInvocation, runningAgents } from './agent-activity.ts';

/**
 * Lets a test give just the fields that matter to it; the cast hides the missing ones from the
 * compiler.
 */
const message = (fields: Partial<AgentMessage>) => fields as AgentMessage;

test('the roster lists the latest speaker first, and silent agents last in their declared order', () => {
  const agents = { z: { mode: 'main' }, a: { mode: 'main' }, b: { mode: 'sub' } } as const;
  // Reversed, the speakers are (unscoped), c, b, c. Repeats drop out, then z and a follow as
  // declared agents that have not spoken.
  const messages = [{ agentName: 'c' }, { agentName: 'b' }, { agentName: 'c' }, {}].map(message);
  expect(agentRoster(agents, messages).roster.map(({ name, mode }) => `${name} ${mode}`)).toEqual([
    '(unscoped) unknown',
    'c unknown',
    'b sub',
    'z main',
    'a main',
  ]);
});

test('the run counts from the earliest agent activity, and the latest one names the tool', () => {
  const { runningTools, runStartedAt } = runningAgents([
    { id: '1', kind: 'operation', name: 'save', startedAt: 1 },
    { id: '2', kind: 'agent', agentName: 'a', startedAt: 5, currentTool: { name: 'old' } },
    { id: '3', kind: 'agent', agentName: 'a', startedAt: 9, currentTool: { name: 'new' } },
  ]);
  // The operation that started at 1 doesn't count, so the run starts at 5.
  expect([runStartedAt, [...runningTools]]).toEqual([5, [['a', { name: 'new' }]]]);
  expect([-1, 59_999, 75_000].map(elapsedLabel)).toEqual(['0s', '59s', '1m15s']);
});

test('messages before the first user message form an invocation of their own', () => {
  // The opening assistant message stands alone, the first user message takes the two replies, and
  // the last user message starts a third group.
  const roles = ['assistant', 'user', 'assistant', 'assistant', 'user'] as const;
  expect(groupByInvocation(roles.map(role => message({ role }))).map(({ length }) => length)).toEqual([1, 3, 1]);
});
