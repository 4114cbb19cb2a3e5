// The child process that runs one app's operation bodies. The host spawns it, talks to it over IPC and kills it when a
// run times out or the app is closed.
import { TaskQueue } from '#base/keyed-queue.ts';
import { OpSandbox } from '#infra/control-plane/sandbox/op-sandbox.ts';
import type { HostMessage, Json, RunnerMessage } from '#infra/control-plane/sandbox/runner-messages.ts';
import { disarmProcess } from './disarm-process.ts';

const send = process.send?.bind(process);
if (!send) throw new Error('op-runner-child: no parent channel (fork with an IPC channel)');
const post = (message: RunnerMessage): void => void send(message);

const sandbox = new OpSandbox();
const calls = new Map<string, (envelope: Json) => void>();
let callCount = 0;

/** A run can make thousands of calls at once. The others wait here, not in the host's memory. */
const MAX_OPEN_CALLS = 50;

async function run({ id, ...request }: Extract<HostMessage, { t: 'run' }>): Promise<void> {
  // Not one queue for all runs: a call can wait for another run.
  const queue = new TaskQueue(MAX_OPEN_CALLS);
  const { envelope, lateCalls } = await sandbox.run(request, (method, params) =>
    queue.run(() => {
      const callId = `${id}:${++callCount}`;
      post({ t: 'dispatch', id, callId, method, params });
      return new Promise(answer => calls.set(callId, answer));
    }),
  );
  // The calls that the body didn't await are sent first.
  await queue.run(async () => {});
  post({ t: 'done', id, envelope, hasLateCalls: lateCalls !== undefined });
  if (!lateCalls) return;
  await lateCalls;
  post({ t: 'end', id });
}

process.on('message', (message: HostMessage) => {
  if (message.t === 'run') void run(message);
  else if (message.t === 'dispatch-result') {
    calls.get(message.callId)?.(message.envelope);
    calls.delete(message.callId);
  }
});

// A body that forgets an `await` must not crash the other runs. The thrown value isn't inspected or logged, because
// that could run the body's code (getters, proxies).
process.on('unhandledRejection', () => {});
process.on('uncaughtException', () => {});

disarmProcess();
post({ t: 'ready' });
