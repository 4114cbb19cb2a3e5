import { fork } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createContext, runInContext } from 'node:vm';
import { beforeAll, expect, test } from 'vitest';
import { bundleProgram } from '../../rolldown.config.ts';
import { attempts, endings, PRELUDE } from './escape-cases.ts';

const reached = new Map<string, unknown>();

beforeAll(async () => {
  // Bundled like the runner, since the sandbox is made from its own source text.
  const [{ code }] = await bundleProgram(join(import.meta.dirname, 'run-escapes.ts'), { hasSandbox: true });
  const folder = mkdtempSync(join(tmpdir(), 'escapes-'));
  const program = join(folder, 'run-escapes.mjs');
  writeFileSync(program, code);
  const child = fork(program, [], {
    execArgv: ['--expose-gc'],
    stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
  });
  child.on('message', ([name, result]: [string, unknown]) => reached.set(name, result));
  await new Promise(done => child.on('exit', done));
  rmSync(folder, { recursive: true });
});

test('hunt() detects a leak into an ordinary context', () => {
  const leaky = createContext({ leak: { deep: [new Date()] } });
  expect(runInContext(`(() => { ${PRELUDE} return hunt({ a: leak }); })()`, leaky)).toMatch(/^\.a\./);
});

// Code generation is allowed in that process's main realm, so any leaked host object would be a full escape.
test.for([...Object.keys(attempts), ...Object.keys(endings)])('no escape through %s', name => {
  expect(reached.get(name)).toEqual({ ok: true, value: [true, 'nothing'] });
});
