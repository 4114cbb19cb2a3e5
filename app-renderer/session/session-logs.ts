import { fieldAt } from '#base/records.ts';
import { toDisplayText } from '#platform/dsl/expression/values.ts';

/** One entry of the service's session log. */
export interface SessionLog {
  readonly id: string;
  /** "operation.call", "agent.tool", "agent.invocation" or "error". The service may add others. */
  readonly kind: string;
  readonly createdAt: string | number;
  readonly durationMs: number | null;
  /** "error" for a failed call. */
  readonly status: string;
  readonly payload: unknown;
}

export async function fetchSessionLogs(sessionId: string, signal: AbortSignal): Promise<readonly SessionLog[]> {
  const response = await fetch(`/api/sessions/${encodeURIComponent(sessionId)}/logs`, { cache: 'no-store', signal });
  if (!response.ok) throw new Error(`HTTP ${response.status}`);
  const logs = fieldAt(await response.json(), 'logs');
  if (!Array.isArray(logs)) throw new Error('The response has no logs');
  return logs;
}

export function summarizeSessionLog({ kind, payload }: Pick<SessionLog, 'kind' | 'payload'>): string | undefined {
  const text = (field: string, fallback = '') => toDisplayText(fieldAt(payload, field) ?? fallback);
  const preview = (field: string) => {
    const json = JSON.stringify(fieldAt(payload, field)) ?? '';
    return json.length > 60 ? `${json.slice(0, 60)}…` : json;
  };
  switch (kind) {
    case 'operation.call':
      return `${text('operation', '?')}(${preview('params')})`;
    case 'agent.tool':
      return `${text('tool', '?')}(${preview('input')})`;
    case 'agent.invocation':
      return `agent.invoke: ${text('prompt').slice(0, 80)} · ${text('toolCount', '0')} tool(s)`;
    case 'error':
      return text('message', 'error');
    default:
      return undefined;
  }
}
