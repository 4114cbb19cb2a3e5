// Agent turns, scheduled runs, session logs and notifications.
import { index, integer, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core';
import { apps, sessions } from './apps.ts';
import { belongsTo, flag, instant, json } from './columns.ts';
import { users } from './people.ts';

/**
 * The owner, app and session ids have no foreign keys, so turns stay when those rows are deleted
 * and need a cleanup of their own. A turn starts as `running` by default, and its writer has to
 * set the final status and `endedAt`. The generation index finds the turns of one generation that
 * still have a given status, without reading the others.
 */
export const runnerTurns = sqliteTable(
  'runner_turns',
  {
    id: text('id').primaryKey(),
    ownerId: text('owner_id').notNull(),
    appId: text('app_id').notNull(),
    role: text('role', { enum: ['session', 'builder', 'skill_builder', 'ulvo'] }).notNull(),
    sessionId: text('session_id').notNull(),
    agentName: text('agent_name').notNull().default(''),
    generation: text('generation').notNull(),
    status: text('status', { enum: ['running', 'done', 'error'] })
      .notNull()
      .default('running'),
    stopReason: text('stop_reason'),
    error: text('error'),
    startedAt: instant('started_at').notNull(),
    endedAt: instant('ended_at'),
  },
  table => [
    index('runner_turns_scope_idx').on(table.appId, table.role, table.sessionId, table.status),
    index('runner_turns_generation_idx').on(table.generation, table.status),
    index('runner_turns_status_idx').on(table.status, table.startedAt),
  ],
);

/**
 * The due index has `enabled` first because it is matched exactly, and `nextRunAt` second because
 * it is a range. With a limit of 1000, enabled tasks due at 500 and 1000 are found; one with a
 * null `nextRunAt` isn't, since a comparison with null is not true in SQL. A new task is disabled
 * unless the insert says otherwise. An app can have a `scheduleId` only once, so syncing schedules
 * has to update the existing row instead of adding another.
 */
export const scheduledTasks = sqliteTable(
  'scheduled_tasks',
  {
    id: text('id').primaryKey(),
    ownerId: belongsTo('owner_id', () => users.id),
    appId: belongsTo('app_id', () => apps.id),
    scheduleId: text('schedule_id').notNull(),
    operationId: text('operation_id').notNull(),
    description: text('description').notNull().default(''),
    enabled: flag('enabled').notNull().default(false),
    cadenceJson: json('cadence_json').notNull(),
    timezone: text('timezone'),
    nextRunAt: instant('next_run_at'),
    leaseUntil: instant('lease_until'),
    lastRunAt: instant('last_run_at'),
    lastStatus: text('last_status', {
      enum: ['ok', 'error', 'skipped_quota', 'skipped_no_credit', 'paused_inactive', 'removed'],
    }),
    lastError: text('last_error'),
    consecutiveFailures: integer('consecutive_failures').notNull().default(0),
    planSnapshot: text('plan_snapshot'),
    createdAt: instant('created_at').notNull(),
    updatedAt: instant('updated_at').notNull(),
  },
  table => [
    uniqueIndex('scheduled_tasks_app_schedule_idx').on(table.appId, table.scheduleId),
    index('scheduled_tasks_due_idx').on(table.enabled, table.nextRunAt),
    index('scheduled_tasks_owner_idx').on(table.ownerId),
  ],
);

/**
 * Only the task is a foreign key: deleting it deletes its runs, and so does deleting the app or
 * owner by way of the task. The owner and app ids are copies that allow filtering without a join.
 * The statuses differ from `lastStatus` of the task, which also has `skipped_quota`,
 * `paused_inactive` and `removed`, so the two can't be assigned to each other freely.
 */
export const scheduledTaskRuns = sqliteTable(
  'scheduled_task_runs',
  {
    id: text('id').primaryKey(),
    taskId: belongsTo('task_id', () => scheduledTasks.id),
    ownerId: text('owner_id').notNull(),
    appId: text('app_id').notNull(),
    startedAt: instant('started_at').notNull(),
    finishedAt: instant('finished_at'),
    status: text('status', { enum: ['running', 'ok', 'error', 'skipped_no_credit'] }).notNull(),
    error: text('error'),
    durationMs: integer('duration_ms'),
    detail: text('detail'),
    createdAt: instant('created_at').notNull(),
  },
  table => [
    index('scheduled_task_runs_task_idx').on(table.taskId, table.startedAt),
    index('scheduled_task_runs_app_idx').on(table.appId, table.startedAt),
  ],
);

/**
 * Only the owner and the app are foreign keys. The ids of the scratch app, builder session and
 * version are plain text, so they can point to rows that are gone, and a reader must allow for a
 * lookup that finds nothing. `report` stays null until it is written.
 */
export const ulvoRuns = sqliteTable(
  'ulvo_runs',
  {
    id: text('id').primaryKey(),
    ownerId: belongsTo('owner_id', () => users.id),
    appId: belongsTo('app_id', () => apps.id),
    scratchAppId: text('scratch_app_id'),
    builderSessionId: text('builder_session_id'),
    status: text('status', { enum: ['running', 'done', 'error'] })
      .notNull()
      .default('running'),
    report: json('report'),
    versionId: text('version_id'),
    error: text('error'),
    createdAt: instant('created_at').notNull(),
    finishedAt: instant('finished_at'),
  },
  table => [index('ulvo_runs_app_idx').on(table.appId, table.createdAt)],
);

/**
 * `status` defaults to `ok`, so whoever logs a failure must set it; the kind `error` doesn't do
 * that by itself. The index returns the log of one session in order of time without sorting. The
 * log is deleted together with its session.
 */
export const sessionLogs = sqliteTable(
  'session_logs',
  {
    id: text('id').primaryKey(),
    ownerId: belongsTo('owner_id', () => users.id),
    sessionId: belongsTo('session_id', () => sessions.id),
    appId: belongsTo('app_id', () => apps.id),
    kind: text('kind', { enum: ['operation.call', 'agent.tool', 'agent.invocation', 'error'] }).notNull(),
    status: text('status', { enum: ['ok', 'error'] })
      .notNull()
      .default('ok'),
    durationMs: integer('duration_ms'),
    payload: json('payload').notNull(),
    createdAt: instant('created_at').notNull(),
  },
  table => [index('session_logs_session_idx').on(table.sessionId, table.createdAt)],
);

/**
 * A user has one row per `dedupeKey`, so a repeated event must update the row: a plain second
 * insert fails. `count` starts at 1 for the event that creates the row; two repeats that each add
 * 1 make it 3. The unique index leaves out the app, so a key that should differ between apps must
 * contain the app itself. `appId` may be null for a notification that belongs to no app.
 */
export const userNotifications = sqliteTable(
  'user_notifications',
  {
    id: text('id').primaryKey(),
    userId: belongsTo('user_id', () => users.id),
    appId: text('app_id').references(() => apps.id, { onDelete: 'cascade' }),
    type: text('type').notNull(),
    dedupeKey: text('dedupe_key').notNull(),
    data: json('data').notNull(),
    count: integer('count').notNull().default(1),
    firstEventAt: instant('first_event_at').notNull(),
    lastEventAt: instant('last_event_at').notNull(),
    readAt: instant('read_at'),
    createdAt: instant('created_at').notNull(),
  },
  table => [
    uniqueIndex('user_notifications_dedupe_idx').on(table.userId, table.dedupeKey),
    index('user_notifications_user_idx').on(table.userId, table.lastEventAt),
  ],
);
