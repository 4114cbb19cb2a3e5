// A developer's view of the session log. Its texts are English in every locale.
import { type ReactNode, useEffect, useReducer, useState } from 'react';
import { ownField } from '#base/records.ts';
import { failureOf } from '#platform/runtime/transport/failure.ts';
import { sleep } from '#platform/runtime/transport/reconnect.ts';
import { TimeText } from '#platform/ui-kit/controls/time-text.tsx';
import { PanelHeader } from '../widgets/panel-header.tsx';
import { fetchSessionLogs, type SessionLog, summarizeSessionLog } from './session-logs.ts';

const POLL_MS = 2000;

export function SessionLogsToggle({ sessionId }: { readonly sessionId: string }): ReactNode {
  const [open, setOpen] = useState(false);
  return (
    <>
      <button
        type="button"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
        className="fixed right-4 bottom-4 z-40 flex h-[36px] items-center gap-2 rounded-full border bg-background px-4 text-xs shadow-md"
      >
        <span className={`size-[6px] rounded-full ${open ? 'bg-primary' : 'bg-muted-foreground/50'}`} />
        {open ? 'Hide logs' : 'Show logs'}
      </button>
      {open && (
        <aside
          aria-label="Session logs"
          className="fixed right-4 bottom-16 z-40 flex h-[60%] w-[440px] max-w-[calc(100%-2rem)] flex-col overflow-hidden rounded-lg border bg-background shadow-xl"
        >
          <PanelHeader closeLabel="Close" onClose={() => setOpen(false)}>
            <h2 className="font-semibold text-xs">Session logs</h2>
          </PanelHeader>
          <SessionLogList key={sessionId} sessionId={sessionId} pollMs={POLL_MS} />
        </aside>
      )}
    </>
  );
}

interface SessionLogListProps {
  readonly sessionId: string;
  readonly pollMs: number;
}

function SessionLogList({ sessionId, pollMs }: SessionLogListProps): ReactNode {
  const [loaded, setLoaded] = useState<{ logs: readonly SessionLog[]; error?: string }>();
  const [refreshes, refresh] = useReducer(count => count + 1, 0);

  // One request at a time, so that a slow response never overwrites a newer one.
  // biome-ignore lint/correctness/useExhaustiveDependencies: Refresh restarts the polling
  useEffect(() => {
    const polling = new AbortController();
    const { signal } = polling;
    void (async () => {
      while (!signal.aborted) {
        const due = sleep(pollMs, signal);
        try {
          setLoaded({ logs: await fetchSessionLogs(sessionId, signal) });
        } catch (error) {
          if (!signal.aborted) setLoaded(last => ({ logs: last?.logs ?? [], error: failureOf(error).message }));
        }
        await due;
      }
    })();
    return () => polling.abort();
  }, [sessionId, pollMs, refreshes]);

  const count = loaded?.logs.length;
  return (
    <div className="flex min-h-0 flex-1 flex-col text-xs">
      <div className="flex items-center justify-between border-b px-3 py-1.5 text-muted-foreground">
        <span>{count === undefined ? 'Loading…' : `${count} ${count === 1 ? 'event' : 'events'}`}</span>
        <button type="button" onClick={refresh} className="text-primary hover:underline">
          Refresh
        </button>
      </div>
      {loaded?.error && (
        <p role="alert" className="border-b px-3 py-1.5 text-destructive">
          {loaded.error}
        </p>
      )}
      <div className="min-h-0 flex-1 divide-y overflow-y-auto">
        {count === 0 && (
          <p className="p-3 text-muted-foreground">
            No events yet. Trigger an action — e.g. click a button or send a chat message.
          </p>
        )}
        {loaded?.logs.map(log => (
          <SessionLogRow key={log.id} log={log} />
        ))}
      </div>
    </div>
  );
}

const KIND_CHIPS: Readonly<Record<string, { label: string; colors: string }>> = {
  'operation.call': { label: 'OP', colors: 'bg-accent text-accent-foreground' },
  'agent.tool': { label: 'TOOL', colors: 'bg-secondary text-secondary-foreground' },
  'agent.invocation': { label: 'AGENT', colors: 'bg-primary text-primary-foreground' },
  error: { label: 'ERR', colors: 'bg-destructive text-destructive-foreground' },
};

function SessionLogRow({ log }: { readonly log: SessionLog }): ReactNode {
  const { kind, createdAt, durationMs, status, payload } = log;
  const [expanded, setExpanded] = useState(false);
  const { label, colors = '' } = ownField(KIND_CHIPS, kind) ?? {};
  return (
    <div>
      <button
        type="button"
        aria-expanded={expanded}
        onClick={() => setExpanded(!expanded)}
        className="flex w-full items-center gap-2 whitespace-nowrap px-3 py-1.5 text-left -outline-offset-2 hover:bg-muted/60"
      >
        <span className={`rounded px-1 font-mono text-[10px] ${colors}`}>{label}</span>
        <TimeText value={createdAt} kind="time" className="font-mono text-muted-foreground" />
        {typeof durationMs === 'number' && <span className="text-muted-foreground">{durationMs}ms</span>}
        {status === 'error' && <span className="font-medium text-destructive">FAIL</span>}
        <span className="min-w-0 flex-1 truncate">{summarizeSessionLog(log)}</span>
      </button>
      {expanded && (
        <pre className="whitespace-pre-wrap bg-muted/40 px-3 py-2 font-mono text-[11px]">
          {JSON.stringify(payload, null, 2)}
        </pre>
      )}
    </div>
  );
}
