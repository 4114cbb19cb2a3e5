import { z } from 'zod';
import type { Schedule } from '#platform/dsl/document/schedules.ts';
import { failureOf } from '#platform/runtime/transport/failure.ts';
import type { RunNowReply, ScheduledRun, ScheduledTask, SchedulesReply } from '#rarezaz/shared/app-console.ts';
import type { TaskState } from '../console-state.ts';
import { type Routes, refuse, withOwnApp } from '../http.ts';
import type { ServiceApp, ServiceState } from '../service-state.ts';
import { nextRunAfter, shortestIntervalMinutes } from './cadence.ts';
import { executeSchedule } from './execute-schedule.ts';

const MAX_RUNS_KEPT = 20;
/** A longer delay overflows `setTimeout`, which then fires at once. */
const MAX_TIMEOUT_MS = 2 ** 31 - 1;

const TaskRef = z.object({ taskId: z.string() });

export const SCHEDULE_ROUTES: Routes = {
  'GET /api/apps/:appId/schedules': withOwnApp(
    (app, _, service): SchedulesReply => ({
      tasks: (app.spec.schedules ?? []).map(schedule => toTask(schedule, stateOf(app, schedule.id))),
      quota: quotaOf(app, service),
    }),
  ),
  'PUT /api/apps/:appId/schedules': withOwnApp((app, call, service) => {
    const { taskId, enabled } = TaskRef.extend({ enabled: z.boolean() }).parse(call.json());
    const schedule = findSchedule(app, taskId);
    if (!schedule) return refuse(404, 'Task not found');
    const state = stateOf(app, taskId);
    if (!enabled) {
      clearTimeout(state.next?.timer);
      state.next = undefined;
    } else if (!state.next) {
      const refusal = refuseByPlan(app, schedule, service);
      if (refusal) return refusal;
      scheduleNextRun(app, schedule, service);
    }
    return { ok: true };
  }),
  'POST /api/apps/:appId/schedules': withOwnApp((app, call, service) =>
    runTask(app, TaskRef.parse(call.json()).taskId, service),
  ),
};

const findSchedule = ({ spec }: ServiceApp, id: string) => spec.schedules?.find(schedule => schedule.id === id);

const stateOf = ({ tasks }: ServiceApp, id: string): TaskState =>
  tasks.getOrInsert(id, { next: undefined, consecutiveFailures: 0, runs: [] });

function toTask({ id, description, cadence }: Schedule, { next, consecutiveFailures, runs }: TaskState): ScheduledTask {
  return {
    id,
    description,
    enabled: next !== undefined,
    cadenceKind: cadence.kind,
    atMinuteUtc: cadence.atMinuteUtc ?? 0,
    atMinutesUtc: cadence.atMinutesUtc ?? null,
    nextRunAt: next?.at.toISOString() ?? null,
    lastStatus: runs.find(({ status }) => status !== 'running')?.status ?? null,
    consecutiveFailures,
    runs,
  };
}

/** The limit applies to all of the owner's apps together. */
function quotaOf({ ownerId }: ServiceApp, { apps, plan }: ServiceState): SchedulesReply['quota'] {
  const enabled = [...apps.values()]
    .filter(app => app.ownerId === ownerId)
    .flatMap(app => app.spec.schedules?.filter(({ id }) => app.tasks.get(id)?.next) ?? []);
  const cap = plan.features.maxScheduledTasks;
  return { used: enabled.length, cap: cap === 'unlimited' ? null : cap };
}

function refuseByPlan(app: ServiceApp, { cadence }: Schedule, service: ServiceState): Response | undefined {
  if (shortestIntervalMinutes(cadence) < service.plan.features.minScheduleIntervalMinutes) {
    return refuse(402, 'The plan does not allow a task to run this often', 'schedule_interval_too_frequent');
  }
  const { used, cap } = quotaOf(app, service);
  return cap !== null && used >= cap ? refuse(402, 'The plan allows no more tasks', 'schedule_cap_reached') : undefined;
}

function scheduleNextRun(app: ServiceApp, { id, cadence }: Schedule, service: ServiceState): void {
  const state = stateOf(app, id);
  const at = nextRunAfter(cadence, Date.now());
  const onTimeout = () => {
    state.next = undefined;
    // The app or the schedule may have been deleted or changed in the meantime.
    const schedule = service.apps.get(app.id) === app && findSchedule(app, id);
    if (!schedule) return;
    scheduleNextRun(app, schedule, service);
    if (Date.now() >= at.getTime()) void runTask(app, id, service);
  };
  state.next = { at, timer: setTimeout(onTimeout, Math.min(at.getTime() - Date.now(), MAX_TIMEOUT_MS)).unref() };
}

/** Never rejects: a failure is recorded as the run's outcome. */
async function runTask(app: ServiceApp, id: string, service: ServiceState): Promise<RunNowReply> {
  if (!findSchedule(app, id)) return { started: false, reason: 'not_found' };
  const state = stateOf(app, id);
  if (state.runs[0]?.status === 'running') return { started: false, reason: 'busy' };
  const start = Date.now();
  const startedAt = new Date(start).toISOString();
  state.runs = [{ status: 'running', startedAt }, ...state.runs.slice(0, MAX_RUNS_KEPT - 1)];
  const error = await executeSchedule(app, id, service).catch(failure => failureOf(failure).message);
  const run: ScheduledRun = {
    status: error === null ? 'ok' : 'error',
    startedAt,
    durationMs: Date.now() - start,
    error,
  };
  state.runs[0] = run;
  state.consecutiveFailures = error === null ? 0 : state.consecutiveFailures + 1;
  return { started: true, status: run.status };
}
