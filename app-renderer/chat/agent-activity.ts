// What the activity views show of a session's agents, derived from the store.
import { useMemo } from 'react';
import type { AppSpec } from '#platform/dsl/document/app-spec.ts';
import { useRuntimeStore } from '#platform/runtime/react/runtime-hooks.ts';
import type { Activity, AgentActivity, AgentMessage } from '#platform/runtime/state/store.ts';
import { useMessages } from './use-messages.ts';

export type Agents = AppSpec['agents'];

export interface RosterEntry {
  readonly name: string;
  readonly mode: 'main' | 'sub' | 'unknown';
}

export interface RunningAgents {
  /** The current tool, if any, of each running agent. */
  readonly runningTools: ReadonlyMap<string, AgentActivity['currentTool']>;
  readonly anyRunning: boolean;
  /**
   * The smallest `startedAt` among the running agents, or undefined when none is running.
   */
  readonly runStartedAt: number | undefined;
}

export interface AgentRoster {
  /** The agent with the latest message first. */
  readonly roster: readonly RosterEntry[];
  readonly byAgent: ReadonlyMap<string, readonly AgentMessage[]>;
}

/**
 * The roster is rebuilt only when the agents or messages change, while the running state is
 * derived anew on each render.
 */
export function useAgentActivity(agents: Agents): RunningAgents & AgentRoster {
  const messages = useMessages();
  return { ...useRunningAgents(), ...useMemo(() => agentRoster(agents, messages), [agents, messages]) };
}

/** For views without a transcript, which needn't re-render for every streamed word. */
export const useRunningAgents = (): RunningAgents => runningAgents(useRuntimeStore(record => record.activities));

/**
 * Ignores activities of other kinds. A running agent without a tool still gets a key with the
 * value undefined, so test with `has` whether an agent runs. If an agent has several activities,
 * the last one's tool wins.
 */
export function runningAgents(activities: readonly Activity[]): RunningAgents {
  const turns = activities.filter(activity => activity.kind === 'agent');
  // Guards the `Math.min` below, which would give Infinity for an empty list.
  const anyRunning = turns.length > 0;
  return {
    runningTools: new Map(turns.map(({ agentName, currentTool }) => [agentName, currentTool])),
    anyRunning,
    runStartedAt: anyRunning ? Math.min(...turns.map(({ startedAt }) => startedAt)) : undefined,
  };
}

/**
 * Collects the messages that carry no agent name, so that they still show up in the roster.
 */
const UNSCOPED = '(unscoped)';

export function agentRoster(agents: Agents, messages: readonly AgentMessage[]): AgentRoster {
  // Grouping keeps the messages of each agent in their original order.
  const byAgent = Map.groupBy(messages, ({ agentName = UNSCOPED }) => agentName);
  const modes = new Map(Object.entries(agents ?? {}).map(([name, { mode }]) => [name, mode]));
  // A Set keeps the first occurrence of a name. Going through the messages backwards therefore
  // places each agent by its latest message, and the declared agents added afterwards only fill in
  // those that are silent.
  const latestFirst = messages.map(({ agentName = UNSCOPED }) => agentName).reverse();
  const names = new Set([...latestFirst, ...modes.keys()]);
  return { byAgent, roster: Array.from(names, name => ({ name, mode: modes.get(name) ?? 'unknown' })) };
}

/** Each user message starts a group. */
export function groupByInvocation(messages: readonly AgentMessage[]): AgentMessage[][] {
  const groups: AgentMessage[][] = [];
  for (const message of messages) {
    // At the start there is no last group, so a leading assistant message opens one too.
    const current = message.role === 'user' ? undefined : groups.at(-1);
    if (current) current.push(message);
    else groups.push([message]);
  }
  return groups;
}

/** "59s", "1m15s". */
export function elapsedLabel(ms: number): string {
  // A start time later than the clock reading gives a negative difference, which is shown as 0s.
  const seconds = Math.max(0, Math.floor(ms / 1000));
  // Minutes are not carried into hours: 3,600,000 ms gives "60m0s".
  return seconds < 60 ? `${seconds}s` : `${Math.floor(seconds / 60)}m${seconds % 60}s`;
}
