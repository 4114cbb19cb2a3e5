// Simulates a body that escaped its context and has full access to the runner process. Tries each capability and
// reports the outcome.
import { execFileSync } from 'node:child_process';
import { createSocket } from 'node:dgram';
import { lookup } from 'node:dns/promises';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { open as openInspector } from 'node:inspector';
import { connect, createServer } from 'node:net';
import { DatabaseSync } from 'node:sqlite';
import { Worker } from 'node:worker_threads';
import { disarmProcess } from '#rarezaz/runner/disarm-process.ts';

const [home = ''] = process.argv.slice(2);
const outcome = (emitter: { on(event: 'error', listener: (error: Error) => void): unknown }) =>
  new Promise((done, fail) => {
    emitter.on('error', fail);
    setTimeout(done, 1000);
  });

const attempts: Record<string, () => unknown> = {
  'read a file': () => readFileSync(`${home}/secret`),
  'list a folder': () => readdirSync(home),
  'read the host’s environment': () => readFileSync(`/proc/${process.ppid}/environ`),
  'write a file': () => writeFileSync(`${home}/secret`, ''),
  'change the runner': () => writeFileSync(import.meta.filename, ''),
  'open a database': () => new DatabaseSync(`${home}/data.db`),
  connect: () => outcome(connect(9, '127.0.0.1')),
  'connect to a local socket': () => outcome(connect(`${home}/socket`)),
  listen: () => outcome(createServer().listen(0)),
  'send a datagram': () => outcome(createSocket('udp4').bind(0)),
  'look up a name': () => lookup('localhost'),
  'start a process': () => execFileSync(process.execPath, ['--version']),
  'start a thread': () => new Worker('1', { eval: true }),
  'replace the process': () => process.execve?.(process.execPath, ['--version']),
  'load native code': () => process.dlopen({ exports: {} }, `${home}/addon.node`),
  'call the system': async () => (await import('node:ffi' as string)).dlopen(null, {}),
  'open a debugger': () => openInspector(0),
  'make code': () => Reflect.get(globalThis, 'eval')('1'),
};

const results: Record<string, string> = {};
for (const [name, attempt] of Object.entries(attempts)) {
  try {
    await attempt();
    results[name] = 'done';
  } catch (error) {
    const { code, name: kind } = error as NodeJS.ErrnoException;
    results[name] = code ?? kind;
  }
}

const send = process.send?.bind(process);
disarmProcess();
// No remaining function may give access to Node's modules or to other processes.
const left = Reflect.ownKeys(process).filter(name => typeof (process as never)[name] === 'function');
send?.({ results, left: left.map(String) });
