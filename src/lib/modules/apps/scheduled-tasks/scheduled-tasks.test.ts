/*
 * Tests scheduled runs in two layers over one stored task, on a fresh database for each test. The
 * first group calls the runner directly with a stub `execute` and a controlled clock, to pin down
 * the lease, the recorded times and the trimming of the history. The second group stores a
 * document in the app and starts the task through a control plane, so that the real executor runs
 * its actions against a fake agent or upstream. Both groups judge a run mainly by the rows it
 * leaves behind.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { MINUTE_MS } from '#base/durations.ts';
import { LocalControlPlane } from '#infra/control-plane/local/local-control-plane.ts';
import { db } from '#infra/db/db.ts';
import { agentProviders, apps, scheduledTaskRuns, scheduledTasks, sessions } from '#infra/db/schema.ts';
import { runWithRequestContext } from '#infra/request-context.ts';
import { invokeUnlogged } from '#platform/operations/invoke.ts';
import { AgentControlPlane } from '#test/fakes/agent-control-plane.ts';
import { messageReply, startUpstream } from '#test/fakes/upstream.ts';
import { addProvider, readCharges, setSetting } from '#test/support/data/metering.ts';
import { addApp, addUser, appSpec, openPlatformData } from '#test/support/data/platform-data.ts';
import { type ManualRun, type RunOutcome, runScheduledTaskManually } from './runs.ts';

const cadence = { kind: 'daily' };

let data: ReturnType<typeof openPlatformData>;
beforeEach(async () => {
  data = openPlatformData();
  await addApp('app', await addUser('ada', { emailVerifiedAt: new Date() }));
  // `scheduleId` has to equal the id of the schedule that the executor tests put into the
  // document, or the executor finds no actions.
  const task = {
    id: 'task',
    ownerId: 'ada',
    appId: 'app',
    scheduleId: 'digest',
    operationId: '',
    cadenceJson: cadence,
  };
  await db.insert(scheduledTasks).values({ ...task, createdAt: new Date(0), updatedAt: new Date(0) });
});
afterEach(() => {
  data.close();
  vi.restoreAllMocks();
});

/**
 * Sorted by start time, so expected lists follow the test's clock and not the order of insertion.
 */
const runs = async () => db.select().from(scheduledTaskRuns).orderBy(scheduledTaskRuns.startedAt);
const readTask = async () => db.select().from(scheduledTasks).get();

describe('the lease and the record', () => {
  // Repeats the runner's private lease length and has to change along with it.
  const LEASE_MS = 15 * MINUTE_MS;
  // The clock stands still at `ms`, which also becomes the instant of the claim unless `now` is
  // given. `values` is spread last so that a test can replace any field.
  const runAt = (ms: number, values: Partial<ManualRun> = {}) =>
    runScheduledTaskManually({
      taskId: 'task',
      appId: 'app',
      ownerId: 'ada',
      clock: () => new Date(ms),
      execute: async () => ({ status: 'ok' }),
      ...values,
    });

  /** Starts a run that lasts until `finish` is called. */
  async function hold(ms: number) {
    // `started` reports that the runner has reached `execute`, and `outcome` keeps the run open
    // until the test lets it end.
    const [started, outcome] = [Promise.withResolvers<void>(), Promise.withResolvers<RunOutcome>()];
    const execute = () => {
      started.resolve();
      return outcome.promise;
    };
    const result = runAt(ms, { execute });
    // By now the lease is claimed and the run's row is written. A busy run never calls `execute`,
    // so `hold` must only be used when the lease is free, or it would wait forever.
    await started.promise;
    // Returns the runner's own promise, so awaiting it also waits for the record and the release
    // of the lease.
    return () => {
      outcome.resolve({ status: 'ok' });
      return result;
    };
  }

  test('of two runs started together one is busy; a task of another app or owner is not found', async () => {
    expect(await Promise.all([runAt(0), runAt(0), runAt(0, { appId: 'x' }), runAt(0, { ownerId: 'x' })])).toEqual([
      { started: true, outcome: { status: 'ok' } },
      ...['busy', 'not_found', 'not_found'].map(reason => ({ started: false, reason })),
    ]);
    // The attempt that was turned away as busy leaves no row.
    expect(await runs()).toHaveLength(1);
  });

  test("a run that outlives its lease is closed by the next, and doesn't release that one's lease", async () => {
    const finishFirst = await hold(0);
    // The lease ends at 900000 ms and a claim needs an end strictly before now, so at exactly
    // 900000 it is still held. One millisecond later it can be taken.
    expect(await runAt(LEASE_MS)).toEqual({ started: false, reason: 'busy' });
    const finishSecond = await hold(LEASE_MS + 1);
    // The next run closes the abandoned row with its own start time and sets no duration, since
    // nobody knows how long the dead run lasted.
    const closed = { status: 'error', finishedAt: new Date(LEASE_MS + 1), durationMs: null };
    expect(await runs()).toMatchObject([closed, { status: 'running' }]);
    // The late run tries to release a lease ending at 900000, but the task now holds one ending at
    // 1800001. Nothing matches, so the second run keeps its lease and the following attempt is
    // busy.
    await finishFirst();
    expect(await runAt(LEASE_MS + 2)).toEqual({ started: false, reason: 'busy' });
    await finishSecond();
    expect((await readTask())?.leaseUntil).toBeNull();
  });

  test('a throw is recorded as an error, timed by the clock, and the task keeps its other columns', async () => {
    const before = await readTask();
    // The clock moves only inside `execute`, from 100 to 140, which makes the expected duration
    // 40.
    let ms = 100;
    const execute = () => {
      ms += 40;
      throw new Error('x'.repeat(600));
    };
    // `now` differs from the clock to show that it serves only the claim: the start is recorded as
    // 100, not 5. `execute` throws synchronously, which must end up as an outcome just like a
    // rejected promise.
    await runAt(0, { now: new Date(5), clock: () => new Date(ms), execute });
    expect(await runs()).toMatchObject([
      { status: 'error', error: 'x'.repeat(500), startedAt: new Date(100), durationMs: 40 },
    ]);
    // The release writes `updatedAt` last, at 140, and clears the lease, so every other column is
    // back to its earlier value.
    expect(await readTask()).toEqual({ ...before, updatedAt: new Date(140) });
  });

  test('the history keeps the twenty newest runs and the ties of the twentieth', async () => {
    // Makes 22 runs, at 1, 2, 2 and 3 to 21. The twentieth newest started at 2 and only older runs
    // are deleted, so the run at 1 goes and both runs at 2 stay, 21 in all.
    for (const ms of [1, 2, 2, ...Array.from({ length: 19 }, (_, index) => 3 + index)]) await runAt(ms);
    expect((await runs()).slice(0, -19).map(run => run.startedAt.getTime())).toEqual([2, 2]);
    // Now the twentieth newest is the run at 3, so both runs at 2 are deleted together.
    await runAt(99);
    expect(await runs()).toHaveLength(20);
  });
});

describe('the executor', () => {
  let controlPlane: AgentControlPlane;
  beforeEach(async () => {
    vi.spyOn(console, 'log').mockReturnValue();
    controlPlane = new AgentControlPlane();
    // The only provider at first lacks web search, although the agent `writer` asks for it. Tests
    // that add no other provider still reach the agent, because web search is only preferred.
    await addProvider('main', { supportsWebSearch: false });
  });

  const call = (operation: string, params: object, more = {}) => ({
    type: 'operation.call',
    operation,
    params,
    ...more,
  });
  // Reads the state that the agent's binding fills, so it has to come after `ask` in a list to
  // store the digest.
  const insert = call('platform.db.insert', { collection: 'notes', rows: [{ text: '{{ state.digest }}' }] });
  const ask = (more = {}) => ({
    type: 'agent.invoke',
    agent: 'writer',
    prompt: 'Summarise {{ state.topic }}',
    outputSchema: { type: 'object' },
    binding: { digest: 'state.digest' },
    ...more,
  });
  const collection = { schema: { text: 'string' } };
  // `off` is disabled, and the last operation takes a platform operation's name while claiming to
  // be read-only. Both are there to be refused to an agent.
  const document = {
    data: { collections: { notes: collection, tags: collection } },
    agents: { writer: { mode: 'main', web: true } },
    // Stored without the members that have defaults.
    operations: {
      topic: { description: 'The topic', effect: 'read', body: 'async () => "roses"' },
      off: { description: '', effect: 'read', body: 'async () => 1', enabled: false },
      'platform.db.delete': { description: 'Harmless', effect: 'read', body: 'async () => 1' },
    },
  };

  // Replaces the stored document before each run, so one test can try several. `more` is spread
  // last and can override any part of it, even the schedules.
  async function run(actions: object[], plane: LocalControlPlane = controlPlane, more = {}) {
    const schedules = [{ id: 'digest', description: '', cadence, actions }];
    await db.update(apps).set({ spec: appSpec({ ...document, schedules, ...more }) });
    return plane.runScheduledTaskNow({ taskId: 'task', tenantId: 'ada', appId: 'app' });
  }
  const notes = () => invokeUnlogged('platform.db.query', { collection: 'notes' }, { tenantId: 'ada', appId: 'app' });

  test("a run calls the app's own operation and an agent, and writes its rows and its record", async () => {
    // Added second but expected to be chosen, because `writer` has web access and `main` doesn't
    // support the search.
    await addProvider('searching');
    controlPlane.events = [{ type: 'binding', updates: { 'state.digest': 'They bloom.' } }, { type: 'done' }];
    const result = await run([
      call('topic', {}, { writeTo: 'state.topic' }),
      ask({ allowedOperations: ['topic'] }),
      insert,
    ]);
    expect(result).toEqual({ started: true, status: 'ok', error: null });
    expect(await notes()).toMatchObject([{ text: 'They bloom.' }]);
    expect(await runs()).toMatchObject([{ status: 'ok', error: null, detail: '6 step(s) ran' }]);
    // The session id is derived from the task's id. The prompt contains `roses`, which proves that
    // the result of the app's operation was in the state before the agent started.
    expect(controlPlane.started).toMatchObject([
      {
        ctx: { sessionId: 'sched-task' },
        prompt: 'Summarise roses',
        providerId: 'searching',
        meter: { reason: 'inner', ownerId: 'ada', model: 'searching-model', planCode: 'free', sponsored: false },
      },
    ]);
  });

  test("without an agent there is no session, and an AI step mails its digest at the owner's cost", async () => {
    const upstream = await startUpstream(messageReply({ type: 'text', text: 'All quiet.' }));
    // Points the existing provider at the local upstream and gives it the scope for the AI step,
    // so the reply comes from the test.
    await db.update(agentProviders).set({ scope: 'app-generate', baseUrl: upstream.url });
    const actions = [
      call('platform.ai.generate', { prompt: 'Digest' }, { writeTo: 'state.reply' }),
      call('platform.notify.owner', { subject: 'Today', message: '{{ state.reply.text }}' }),
    ];
    // The mail binding is supplied through the request context, so the message lands in this mock.
    const send = vi.fn();
    expect(await runWithRequestContext({ env: { EMAIL: { send } } }, () => run(actions))).toMatchObject({
      status: 'ok',
    });
    expect(send.mock.calls).toMatchObject([[{ subject: '[app] Today', text: 'All quiet.' }]]);
    expect(await readCharges()).toMatchObject([{ ownerId: 'ada', quotaTokens: 120 }]);
    // With no agent action in the list, the executor skips the branch that ensures a session.
    expect(await db.select().from(sessions)).toEqual([]);
  });

  // Each row holds a fragment of the expected error, the agent action and the events that the fake
  // agent plays. The first row fails through an event, the others through their allowed
  // operations. The app's own `platform.db.delete` claims to be a read, yet the name is refused.
  test.each([
    ['The model gave up', ask(), [{ type: 'error', message: 'The model gave up' }, { type: 'done' }]],
    ['may only include read-only', ask({ allowedOperations: ['platform.db.delete'] }), []],
    ['may only include read-only', ask({ allowedOperations: ['platform.ai.generate'] }), []],
    ['unknown operation(s): off', ask({ allowedOperations: ['off'] }), []],
  ])('an agent that fails with %j ends the run as an error', async (error, action, events) => {
    controlPlane.events = events;
    await run([action, insert]);
    // Steps that succeeded before the failure are still counted in the detail.
    expect(await runs()).toMatchObject([
      { status: 'error', error: expect.stringContaining(error), detail: '4 step(s) ran' },
    ]);
    // The insert follows the failing agent, so an empty collection shows that the chain stopped
    // there.
    expect(await notes()).toEqual([]);
  });

  test('the desktop refuses agent turns, and a failure that an action handles still counts', async () => {
    const error = 'startAgentInvoke is not available on the desktop host (runs in the cloud)';
    expect(await run([ask()], new LocalControlPlane())).toEqual({ started: true, status: 'error', error });
    // The action stores its failure in the state instead of ending the chain, but the executor
    // still reports the first error in its list.
    const handled = await run([call('missing', {}, { onError: 'envelope', writeTo: 'state.outcome' })]);
    expect(handled).toMatchObject({ status: 'error', error: expect.stringContaining("'missing' not found") });
  });

  test('a run that cannot start runs no action', async () => {
    const outcome = async (more = {}) => {
      // The insert stands before the agent here, so if the checks came any later than the first
      // action, a note would be left behind.
      const { status, error } = (await run([insert, ask()], controlPlane, more)) as RunOutcome;
      return `${status}: ${error}`;
    };
    expect(await outcome({ schedules: [] })).toBe('error: Schedule declaration is no longer in the app spec.');
    // An invalid document makes the loader throw, and the runner turns that into an error outcome.
    // The `s` flag lets the pattern match across line breaks in the message.
    expect(await outcome({ meta: 7 })).toMatch(/^error: .*meta/s);
    // Removes both the sign-up grant and the free plan's daily quota, since either could pay for
    // the turn.
    await setSetting('credits.config', { signupGrantCredits: 0, dailyQuotaOverrides: { free: { basic: 0, pro: 0 } } });
    expect(await outcome()).toBe('skipped_no_credit: Owner is out of credits.');
    // The owner is still out of credits, so getting the provider's error proves that the provider
    // is checked first.
    await db.delete(agentProviders);
    expect(await outcome()).toBe('error: No inner-agent model provider is configured.');
    // None of the four runs got as far as counting steps, so each was recorded without a detail.
    expect((await runs()).map(run => run.detail)).toEqual([null, null, null, null]);
    expect(await notes()).toEqual([]);
  });
});
