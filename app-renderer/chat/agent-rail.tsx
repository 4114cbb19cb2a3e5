import { type MouseEvent, type ReactNode, useState } from 'react';
import { useTranslations } from 'use-intl';
import { PanelHeader } from '../widgets/panel-header.tsx';
import { type Agents, useRunningAgents } from './agent-activity.ts';
import { AgentInspectorPanel } from './agent-inspector.tsx';
import { ActivityDot, Elapsed } from './agent-status.tsx';
import { AgentProgressNotes } from './progress-notes.tsx';

/** A tab at the right edge of the page that opens the agent inspector. */
export function AgentRail({ agents }: { readonly agents: Agents }): ReactNode {
  const t = useTranslations('runtime.agentInspector');
  const { anyRunning, runStartedAt } = useRunningAgents();
  /** The open panel's CSS `top`; undefined while it is closed. */
  const [top, setTop] = useState<string>();
  const closed = top === undefined;

  return (
    <>
      {/* Hidden rather than unmounted, so that expired notes don't come back when the panel closes. */}
      <div hidden={!closed}>
        <AgentProgressNotes />
      </div>
      {closed ? (
        <button
          type="button"
          data-tour-id="runtime-agent-rail"
          title={t('tabTooltip')}
          onClick={event => setTop(panelTop(event))}
          className="fixed top-24 right-0 z-40 overflow-hidden rounded-l-lg bg-border p-[2px] shadow-md"
        >
          {anyRunning && <RunningRing />}
          <span className="relative flex flex-col items-center gap-1.5 rounded-l-md bg-background px-1 py-2 text-[10px]">
            <ActivityDot active={anyRunning} />
            <span className="[writing-mode:vertical-rl]">{t('tabLabel')}</span>
            {runStartedAt !== undefined && (
              <span className="font-semibold text-primary">
                <Elapsed key={runStartedAt} since={runStartedAt} />
              </span>
            )}
          </span>
        </button>
      ) : (
        <aside
          aria-label={t('heading')}
          style={{ top }}
          className="fixed right-0 bottom-0 z-40 flex w-[440px] max-w-[calc(100%-2rem)] flex-col rounded-tl-xl border-t border-l bg-background shadow-2xl"
        >
          <PanelHeader closeLabel={t('closeLabel')} onClose={() => setTop(undefined)}>
            <h2 className="font-semibold text-xs">{t('heading')}</h2>
          </PanelHeader>
          <AgentInspectorPanel agents={agents} />
        </aside>
      )}
    </>
  );
}

/** Puts the panel's header under the pointer. A click by keyboard has no position. */
function panelTop({ detail, clientY }: MouseEvent): string {
  // Under a menu bar, fixed elements are positioned against the body.
  const origin = Math.max(0, document.body.getBoundingClientRect().top);
  return detail === 0 ? '6rem' : `${Math.max(8, clientY - origin - 18)}px`;
}

const RING_GRADIENT = 'conic-gradient(#ff0080, #ff8c00, #ffed00, #00d26a, #00b3ff, #7a5cff, #ff0080)';

function RunningRing(): ReactNode {
  return (
    <span
      style={{ background: RING_GRADIENT }}
      className="pointer-events-none absolute -inset-[150%] motion-safe:animate-[spin_3s_linear_infinite]"
    />
  );
}
