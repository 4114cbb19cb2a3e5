/*
 * Shows a roster of agents next to the transcript of one of them. `useAgentActivity` supplies the
 * roster, the messages of each agent and the running tools, and the panel hands the shown agent's
 * share to `AgentTranscript`. The choice of agent is local state and nothing here writes to the
 * store. A sub-agent's messages are split into numbered invocations, while other agents get one
 * continuous list.
 */
import { type ReactNode, useState } from 'react';
import { useTranslations } from 'use-intl';
import type { AgentActivity, AgentMessage } from '#platform/runtime/state/store.ts';
import { BusySpinner } from '#platform/ui-kit/controls/busy-spinner.tsx';
import { type Agents, groupByInvocation, type RosterEntry, useAgentActivity } from './agent-activity.ts';
import { ChatMessage } from './chat-message.tsx';

interface AgentInspectorPanelProps {
  readonly agents: Agents;
  /** For narrow panes: the roster is a row of chips above the transcript. */
  readonly compact?: boolean | undefined;
}

/**
 * Only the classes that differ between the two layouts; those in common are written in the markup.
 * Wide puts the roster in a column at the side, compact in a row that scrolls sideways.
 */
const LAYOUTS = {
  wide: { panel: '', roster: 'w-36 flex-col overflow-y-auto border-r', entry: 'flex-wrap rounded-md' },
  compact: { panel: 'flex-col', roster: 'overflow-x-auto border-b', entry: 'max-w-48 rounded-full border' },
};
const NOTE = 'text-muted-foreground text-xs';

/** The session's agents, and the transcript of the selected one. */
export function AgentInspectorPanel({ agents, compact = false }: AgentInspectorPanelProps): ReactNode {
  const t = useTranslations('runtime.agentInspector');
  const { roster, byAgent, runningTools } = useAgentActivity(agents);
  // Holds a name rather than a roster entry, because the entries are rebuilt whenever messages
  // arrive.
  const [selected, select] = useState<string>();
  // Until the user picks an agent, the panel follows whoever spoke last, since that agent is first
  // in the roster. A picked agent stays shown when others speak. A name that is no longer in the
  // roster falls back to the first entry, and an empty roster gives undefined.
  const shown = roster.find(({ name }) => name === selected) ?? roster[0];
  const layout = LAYOUTS[compact ? 'compact' : 'wide'];
  return (
    <div className={`flex h-full min-h-0 ${layout.panel}`}>
      <div className={`flex shrink-0 gap-1 p-2 ${layout.roster}`}>
        {roster.length === 0 && <p className={NOTE}>{t('noAgents')}</p>}
        {roster.map(({ name, mode }) => {
          // Undefined for a declared agent that has not spoken, which is then shown with a dash
          // instead of a count.
          const count = byAgent.get(name)?.length;
          return (
            <button
              key={name}
              type="button"
              aria-pressed={name === shown?.name}
              onClick={() => select(name)}
              className={`flex shrink-0 items-center gap-x-1.5 px-2 py-1 text-left text-xs hover:bg-muted aria-pressed:bg-accent aria-pressed:text-accent-foreground ${layout.entry}`}
            >
              {runningTools.has(name) && <BusySpinner />}
              <span className="min-w-0 grow truncate font-medium">{name}</span>
              {mode !== 'unknown' && <span className="text-[9px] uppercase">{mode}</span>}
              <span className="whitespace-nowrap text-[10px] tabular-nums">
                {count ? t('msgCount', { count }) : '—'}
              </span>
            </button>
          );
        })}
      </div>
      <div className="flex min-h-0 min-w-0 flex-1 flex-col gap-3 overflow-y-auto p-3">
        {shown ? (
          <AgentTranscript
            messages={byAgent.get(shown.name) ?? []}
            mode={shown.mode}
            running={runningTools.has(shown.name)}
            currentTool={runningTools.get(shown.name)}
          />
        ) : (
          <p className={NOTE}>{t('noAgentSelected')}</p>
        )}
      </div>
    </div>
  );
}

export const CompactAgentInspector = ({ agents }: { readonly agents: Agents }): ReactNode => (
  <AgentInspectorPanel agents={agents} compact />
);

interface AgentTranscriptProps {
  readonly messages: readonly AgentMessage[];
  readonly mode: RosterEntry['mode'];
  /**
   * Separate from `currentTool`, because an agent can be running without using a tool.
   */
  readonly running: boolean;
  readonly currentTool: AgentActivity['currentTool'];
}

function AgentTranscript({ messages, mode, running, currentTool }: AgentTranscriptProps): ReactNode {
  const t = useTranslations('runtime');
  // An agent can be running before its first message arrives, so an empty transcript has two
  // different notes.
  if (messages.length === 0) {
    return <p className={NOTE}>{t(running ? 'agentInspector.running' : 'noExecutionThisSession')}</p>;
  }
  // Each user message to a sub-agent begins a new invocation, numbered from 1. Only the last one
  // can still be in progress, so the spinner goes there. The first message's id serves as key and
  // stays the same while replies are added to the group.
  if (mode === 'sub') {
    return groupByInvocation(messages).map((group, index, groups) => (
      <section key={group[0]?.id} className="flex flex-col gap-2 rounded-lg border bg-muted/30 p-2">
        <h3 className={`flex items-center gap-1.5 font-medium ${NOTE}`}>
          {t('agentInspector.invocation', { n: index + 1 })}
          {running && index === groups.length - 1 && <BusySpinner />}
        </h3>
        {group.map(renderMessage)}
      </section>
    ));
  }
  // The tool line drops the `mcp__kivo__` prefix, so `mcp__kivo__save` reads as `save`. Names
  // without that prefix are shown unchanged.
  return (
    <>
      {messages.map(renderMessage)}
      {currentTool && (
        <p className={NOTE}>
          {t('agentInspector.runningTool', { tool: currentTool.name.replace(/^mcp__kivo__/, '') })}
        </p>
      )}
    </>
  );
}

/**
 * Passes no answer handler, so a pending question appears here as a disabled form. Taking only the
 * message also keeps out the index that `map` passes along.
 */
const renderMessage = (message: AgentMessage): ReactNode => <ChatMessage key={message.id} message={message} />;
