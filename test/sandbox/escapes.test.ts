import { fork } from 'node:child_process';
import { join } from 'node:path';
import { createContext, runInContext } from 'node:vm';
import { beforeAll, expect, test } from 'vitest';
import { attempts, endings, PRELUDE } from './escape-cases.ts';

const reached = new Map<string, unknown>();

beforeAll(async () => {
  const child = fork(join(import.meta.dirname, 'run-escapes.ts'), [], {
    execArgv: ['--expose-gc'],
    stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
  });
  child.on('message', ([name, result]: [string, unknown]) => reached.set(name, result));
  await new Promise(done => child.on('exit', done));
});

test('the hunt finds what leaks into an ordinary context', () => {
  const leaky = createContext({ leak: { deep: [new Date()] } });
  expect(runInContext(`(() => { ${PRELUDE} return hunt({ a: leak }); })()`, leaky)).toMatch(/^\.a\./);
});

// The host's realm may make code from text in that process, so that any of its objects would lead to everything.
test.for([...Object.keys(attempts), ...Object.keys(endings)])('no way out through %s', name => {
  expect(reached.get(name)).toEqual({ ok: true, value: [true, 'nothing'] });
});
