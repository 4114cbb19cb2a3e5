import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  chownSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { appRunScript } from './app-run.ts';
import { cacheNode } from './node-cache.ts';

/** Stands in for Node: reports which file was run, and where the host is asked to put a copy. */
const PROGRAM = '#!/bin/sh\nprintf "%s\\0%s" "$0" "$KIVO_CACHE_NODE_AT"\n';

let home: string;
let node: string;
let copy: string;

function start(env: NodeJS.ProcessEnv = {}) {
  const options = { cwd: home, env: { PATH: process.env.PATH, HOME: home, KIVO_CACHE_NODE_AT: 'inherited', ...env } };
  const [ran, cacheAt = ''] = String(execFileSync('sh', [join(home, 'AppRun')], options)).split('\0');
  return { ran, cacheAt };
}

async function build(program: string): Promise<void> {
  writeFileSync(node, program, { mode: 0o755 });
  writeFileSync(join(home, 'AppRun'), await appRunScript(node));
}

beforeEach(async () => {
  home = mkdtempSync(join(tmpdir(), 'kivo $(x) "家" *\n-'));
  node = join(home, 'node');
  await build(PROGRAM);
  copy = start().cacheAt;
  await cacheNode(node, copy, 0);
});
afterEach(() => rmSync(home, { recursive: true }));

test('the copy runs, whatever characters its path has', () => {
  expect(start()).toEqual({ ran: copy, cacheAt: '' });
});

test.each<[string, () => unknown]>([
  ['is cut short', () => truncateSync(copy, PROGRAM.length - 1)],
  ['can’t be executed', () => chmodSync(copy, 0o600)],
  ['is of another Node', () => build(PROGRAM.replace('\nprintf ', '\nprintf\t'))],
])('a copy that %s is replaced', async (_, change) => {
  await change();
  writeFileSync(`${copy}.interrupted`, '');
  const { ran, cacheAt } = start();
  expect(ran).toBe(node);
  await cacheNode(node, cacheAt, 0);
  expect(readdirSync(dirname(copy))).toEqual([basename(cacheAt)]);
  expect(start().ran).toBe(cacheAt);
});

test.each<[string, (folder: string) => void]>([
  ['others can write to', folder => chmodSync(folder, 0o777)],
  [
    'is a symbolic link',
    folder => {
      renameSync(folder, join(home, 'elsewhere'));
      symlinkSync(join(home, 'elsewhere'), folder);
    },
  ],
])('a folder that %s is neither run from nor written to', (_, change) => {
  change(dirname(copy));
  expect(start()).toEqual({ ran: node, cacheAt: '' });
});

test.runIf(process.getuid?.() === 0)('another user’s cache is neither run from nor written to', () => {
  chownSync(join(home, '.cache'), 1, 1);
  expect(start()).toEqual({ ran: node, cacheAt: '' });
});

test('a relative XDG_CACHE_HOME is ignored', () => {
  mkdirSync(join(home, 'download'));
  renameSync(dirname(copy), join(home, 'download/kivo-rarezaz'));
  expect(start({ XDG_CACHE_HOME: 'download' })).toEqual({ ran: node, cacheAt: copy });
});

test('two hosts at once leave one whole copy, and a disk that is nearly full gets none', async () => {
  await Promise.allSettled([cacheNode(node, copy, 0), cacheNode(node, copy, 0)]);
  expect(readdirSync(dirname(copy))).toEqual([basename(copy)]);
  expect(readFileSync(copy, 'utf8')).toBe(PROGRAM);
  await cacheNode(node, copy, Number.MAX_SAFE_INTEGER);
  expect(readdirSync(dirname(copy))).toEqual([]);
});
