// The log by which administrators judge the providers whose protocol is translated.
import { randomUUID } from 'node:crypto';
import { lt } from 'drizzle-orm';
import { addMs, DAY_MS } from '#base/durations.ts';
import { db } from '#infra/db/db.ts';
import { llmProxyAnomalies } from '#infra/db/schema.ts';
import { debug } from '../providers/debug.ts';

export type ProxyAnomalyKind =
  | 'translator_crash'
  | 'bad_frame'
  | 'missing_usage'
  | 'upstream_error'
  | 'non_json_2xx'
  | 'bad_tool_args'
  | 'unsupported_path';

export type OnAnomaly = (kind: ProxyAnomalyKind, detail: string) => void;

export type ProxyAnomaly = Omit<typeof llmProxyAnomalies.$inferInsert, 'id' | 'createdAt'> & {
  readonly kind: ProxyAnomalyKind;
};

const MAX_DETAIL = 1000;
const PROXY_ANOMALY_RETENTION_DAYS = 14;

/** Stores an anomaly and prunes old ones. Never throws. */
export async function recordProxyAnomaly({ detail = '', ...anomaly }: ProxyAnomaly, now: Date): Promise<void> {
  try {
    const row = { ...anomaly, id: randomUUID(), detail: detail.slice(0, MAX_DETAIL), createdAt: now };
    await db.insert(llmProxyAnomalies).values(row);
    const cutoff = addMs(now, -PROXY_ANOMALY_RETENTION_DAYS * DAY_MS);
    await db.delete(llmProxyAnomalies).where(lt(llmProxyAnomalies.createdAt, cutoff));
  } catch (error) {
    debug('anomaly not recorded', String(error));
  }
}

/** Wraps an optional callback so that reporting an anomaly can never fail a reply. */
export const guardAnomalies =
  (onAnomaly: OnAnomaly | undefined): OnAnomaly =>
  (kind, detail) => {
    try {
      onAnomaly?.(kind, detail);
    } catch (error) {
      debug('anomaly callback failed', String(error));
    }
  };
