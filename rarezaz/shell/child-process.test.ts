import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startChildProcess } from './child-process.ts';

let folder: string;
let program: string;

beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'child-process-'));
  program = join(folder, 'program.mjs');
  writeFileSync(
    program,
    `process.on('message', message => {
       if (message === 'loop') for (;;);
       if (typeof message === 'number') process.exit(message);
       process.send({ message, env: Object.keys(process.env), home: process.permission?.has('fs.read', '/') ?? true });
     });`,
  );
});
afterAll(() => rmSync(folder, { recursive: true }));

const start = (runtimeFlags: readonly string[] = []) =>
  startChildProcess({ program, serviceName: 'test-program', runtimeFlags });

function exitOf(child: ReturnType<typeof start>) {
  return new Promise(done => child.onExit((code, signal) => done([code, signal])));
}

test('messages cross both ways, and the host environment is not inherited', async () => {
  const child = start(['--permission', `--allow-fs-read=${folder}`]);
  const message = { list: [1, null, 'ü\n'], record: { yes: true } };
  const reply = new Promise(done => child.onMessage(done));
  const exit = exitOf(child);
  child.postMessage(message);
  expect(await reply).toEqual({ message, env: [], home: false });
  child.postMessage(7);
  expect(await exit).toEqual([7, null]);
  expect(child.wasKilled).toBe(false);
  child.postMessage('too late');
});

test('kill stops a child stuck in a loop', async () => {
  const child = start();
  const exit = exitOf(child);
  child.postMessage('loop');
  await new Promise(done => setTimeout(done, 200));
  child.kill();
  expect(await exit).toEqual([null, 'SIGKILL']);
  expect(child.wasKilled).toBe(true);
});
