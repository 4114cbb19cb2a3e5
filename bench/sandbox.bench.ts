import { fork } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { installLocalRuntime } from '#infra/control-plane/local/local-runtime.ts';
import { EMPTY_ACCESS_POLICY } from '#platform/dsl/access/access.ts';
import { invokeOperation } from '#platform/operations/invoke.ts';
import { residentMemory } from '#rarezaz/main/runtime/resident-memory.ts';
import { type ChildProcess, type ChildProcessOptions, startChildProcess } from '#rarezaz/shell/child-process.ts';
import { addApp, addUser, appSpec } from '#test/support/data/platform-data.ts';
import { bundleRunner } from '#test/support/host/bundled-runner.ts';
import { type Bench, medianMs, medianOf, medianRatio } from './support/measure.ts';

const CACHED_BODIES = 256;
const query = { collection: 'notes' };

const own = (body: string) => ({ description: '', body });
const tenCalls = `async (query, ctx) => { for (let i = 0; i < 10; i++) await ctx.db.query(query); }`;
const operations = {
  echo: own('async params => params'),
  tenCalls: own(tenCalls),
  ...Object.fromEntries(Array.from({ length: CACHED_BODIES }, (_, i) => [`new${i}`, own(`async () => ${i}`)])),
};

/** The baseline: IPC round trips to an echo process. */
function startEchoProcess() {
  const child = fork(join(import.meta.dirname, 'support/echo-process.js'), { execArgv: [] });
  let arrived: (() => void) | undefined;
  child.on('message', () => arrived?.());
  const roundTrip = () =>
    new Promise<void>(done => {
      arrived = done;
      child.send({ t: 'run', params: { text: 'hello' } });
    });
  return { roundTrip, close: () => child.kill() };
}

/** Wake-up latency drifts over seconds, so each short batch is compared with a baseline batch right beside it. */
const batchMs = (run: () => unknown) => medianMs(run, { rounds: 100 });

const bench: Bench = async () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'sandbox-bench-'));
  const { createRarezazOpExecutor } = await bundleRunner(dataDir);
  let runner: ChildProcess | undefined;
  const executor = createRarezazOpExecutor({
    startChildProcess(options: ChildProcessOptions) {
      runner = startChildProcess(options);
      return runner;
    },
  });
  const runtime = await installLocalRuntime({ dataDir, executor, inMemory: true });
  await addApp('app', await addUser('ada'), { spec: appSpec({ operations }) });
  const access = { policy: EMPTY_ACCESS_POLICY, roles: [], isOwner: true, signedIn: true };
  const caller = { tenantId: 'ada', appId: 'app', viewer: { kind: 'user', id: 'ada' }, access } as const;
  await invokeOperation('platform.db.insert', { ...query, rows: [{ text: 'hello' }] }, caller);
  const exec = (operationName: string, params: unknown) =>
    runtime.controlPlane.execOp({ tenantId: 'ada', appId: 'app', operationName, params, ctx: caller });

  const { roundTrip, close } = startEchoProcess();
  const startBare = async () => {
    const bare = startEchoProcess();
    await bare.roundTrip();
    bare.close();
  };
  const startRunner = () => exec('echo', {});
  const starts = { rounds: 10, warmUp: 1, reset: () => executor.close() };
  const startRatio = await medianRatio(startRunner, startBare, starts);
  const direct = () => invokeOperation('platform.db.query', query, caller);
  const echo = () => exec('echo', { text: 'hello' });
  const echoRatio = await medianOf(async () => (await batchMs(echo)) / (await batchMs(roundTrip)));
  const callsRatio = await medianOf(async () => {
    const tenBareCalls = 10 * ((await batchMs(roundTrip)) + (await batchMs(direct)));
    return (await batchMs(() => exec('tenCalls', query))) / tenBareCalls;
  });
  close();
  const cached = await batchMs(echo);
  let next = 0;
  const first = await medianMs(() => exec(`new${next++}`, {}), { rounds: CACHED_BODIES, warmUp: 0 });
  const memory = ((await residentMemory(runner?.pid ?? 0)) ?? 0) / 1e6;

  executor.close();
  runtime.close();
  rmSync(dataDir, { recursive: true });
  return [
    { name: "start of an app's runner, against a bare Node process", measured: startRatio, limit: 2, unit: 'times' },
    { name: 'return a parameter, against a bare round trip', measured: echoRatio, limit: 4, unit: 'times' },
    {
      name: 'ten collection calls, against ten round trips and direct calls',
      measured: callsRatio,
      limit: 2,
      unit: 'times',
    },
    { name: 'first run of a body, extra time over a cached one', measured: first - cached, limit: 5, unit: 'ms' },
    { name: 'memory of the runner with 256 bodies', measured: memory, limit: 180, unit: 'MB' },
  ];
};
export default bench;
