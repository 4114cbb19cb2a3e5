// Runs a scheduled task on demand, under a lease that keeps two runs from overlapping, and records the run.
import { randomUUID } from 'node:crypto';
import { and, desc, eq, isNull, lt, ne, or } from 'drizzle-orm';
import { addMs, MINUTE_MS } from '#base/durations.ts';
import { errorMessage } from '#base/error-message.ts';
import { atomicWrite, db } from '#infra/db/db.ts';
import { insertWhere, PREVIOUS_APPLIED } from '#infra/db/insert-where.ts';
import { scheduledTaskRuns as runs, scheduledTasks as tasks } from '#infra/db/schema.ts';

export type ScheduledTask = typeof tasks.$inferSelect;

export interface RunOutcome {
  readonly status: 'ok' | 'error' | 'skipped_no_credit';
  readonly error?: string;
  readonly detail?: string;
}

export interface ManualRun {
  readonly taskId: string;
  readonly appId: string;
  readonly ownerId: string;
  /** If it throws, the run's outcome is "error". */
  readonly execute: (task: ScheduledTask) => Promise<RunOutcome>;
  /** The instant at which the lease is claimed. The run's own times come from `clock`. */
  readonly now?: Date;
  readonly clock?: () => Date;
}

export type ManualRunResult =
  | { readonly started: false; readonly reason: 'not_found' | 'busy' }
  | { readonly started: true; readonly outcome: RunOutcome };

const SCHEDULED_LEASE_MS = 15 * MINUTE_MS;
const SCHEDULED_RUN_HISTORY_KEEP = 20;
const MAX_ERR_LEN = 500;

export const failedRun = (message: string): RunOutcome => ({ status: 'error', error: message.slice(0, MAX_ERR_LEN) });

/** If recording the run fails, that is thrown and the lease stays held until it expires. */
export async function runScheduledTaskManually(request: ManualRun): Promise<ManualRunResult> {
  const { taskId, appId, ownerId, execute, clock = () => new Date(), now = clock() } = request;
  const thisTask = and(eq(tasks.id, taskId), eq(tasks.appId, appId), eq(tasks.ownerId, ownerId));
  const task = await db.select().from(tasks).where(thisTask).get();
  if (!task) return { started: false, reason: 'not_found' };

  const leaseUntil = addMs(now, SCHEDULED_LEASE_MS);
  const startedAt = clock();
  const runId = randomUUID();
  const run = { id: runId, taskId, ownerId, appId, status: 'running', startedAt, createdAt: startedAt } as const;
  await atomicWrite(handle => [
    handle
      .update(tasks)
      .set({ leaseUntil, updatedAt: now })
      .where(and(thisTask, or(isNull(tasks.leaseUntil), lt(tasks.leaseUntil, now)))),
    insertWhere(handle, runs, run, PREVIOUS_APPLIED),
  ]);
  // The number of changed rows wouldn't tell: if the write's answer is lost, the repeated one changes nothing.
  const isClaimed = await db.select({ id: runs.id }).from(runs).where(eq(runs.id, runId)).get();
  if (!isClaimed) return { started: false, reason: 'busy' };
  // Other rows that are still "running" were left by a run that died.
  await db
    .update(runs)
    .set({ status: 'error', finishedAt: startedAt })
    .where(and(eq(runs.taskId, taskId), eq(runs.status, 'running'), ne(runs.id, runId)));

  const outcome = await Promise.try(execute, task).catch(error => failedRun(errorMessage(error)));
  await finishRun(runId, task, { ...outcome, startedAt, finishedAt: clock() });

  // A run that outlived its lease must not release the lease of the next run.
  await db
    .update(tasks)
    .set({ leaseUntil: null, updatedAt: clock() })
    .where(and(thisTask, eq(tasks.leaseUntil, leaseUntil)));
  return { started: true, outcome };
}

async function finishRun(
  runId: string,
  task: ScheduledTask,
  { status, error, detail, startedAt, finishedAt }: RunOutcome & { startedAt: Date; finishedAt: Date },
): Promise<void> {
  const durationMs = finishedAt.getTime() - startedAt.getTime();
  await db
    .update(runs)
    .set({ status, finishedAt, durationMs, error: error?.slice(0, MAX_ERR_LEN) ?? null, detail: detail ?? null })
    .where(eq(runs.id, runId));

  const ofTask = eq(runs.taskId, task.id);
  const oldestKept = await db
    .select({ startedAt: runs.startedAt })
    .from(runs)
    .where(ofTask)
    .orderBy(desc(runs.startedAt))
    .limit(1)
    .offset(SCHEDULED_RUN_HISTORY_KEEP - 1)
    .get();
  if (oldestKept) await db.delete(runs).where(and(ofTask, lt(runs.startedAt, oldestKept.startedAt)));
}
