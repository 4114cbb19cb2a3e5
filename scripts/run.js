// `node scripts/run.js <command>`: sets the machine up, then runs the host, the tests, the benchmarks or the packaging.
import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { constants } from 'node:os';
import { join, resolve } from 'node:path';
import { buildBundles, hostFlags, node, root, setUp, setUpInterfaceFont, setUpTestPrograms } from './setup.js';

const [command, ...rest] = process.argv.slice(2);

const programs = {
  start: { bundles: true, args: [...hostFlags, 'dist/host/start.js'] },
  dev: { bundles: false, args: [...hostFlags, 'scripts/dev.ts'] },
  test: { bundles: false, first: ['scripts/check.js'], args: ['node_modules/vitest/vitest.mjs', 'run'] },
  package: { bundles: true, args: ['scripts/package/index.ts'] },
  bench: { bundles: true, args: ['--expose-gc', 'bench/index.ts'] },
};

const program = Object.hasOwn(programs, command) ? programs[command] : undefined;
if (!program) {
  console.error(`Usage: node scripts/run.js ${Object.keys(programs).join(' | ')}`);
  process.exit(2);
}

// npm sends SIGTERM only to the shell that runs this script, which ends without passing it on, maybe during the setup.
const shell = process.ppid;

const env = setUp();
if (command === 'test' || command === 'bench') setUpTestPrograms();
else setUpInterfaceFont();

// The demo service listens on loopback, which a proxy can't reach.
const proxyExceptions = env.no_proxy || env.NO_PROXY;
if (proxyExceptions !== '*') env.no_proxy = env.NO_PROXY = [proxyExceptions, '127.0.0.1'].filter(Boolean).join();

/** Runs one program of the project in this terminal and resolves to its exit code. */
function runToEnd(args) {
  return new Promise(done => {
    const child = spawn(node, args, { cwd: root, env, stdio: 'inherit' });
    // The terminal sends Ctrl+C to both; wait for the child's graceful shutdown.
    for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => signal === 'SIGTERM' && child.kill(signal));
    const watch = setInterval(() => process.ppid !== shell && child.kill('SIGTERM'), 500);
    child.on('close', (code, signal) => {
      clearInterval(watch);
      done(code ?? 128 + constants.signals[signal]);
    });
  });
}

/** Programs run in the project's folder, but the user names a package file relative to their own. */
function resolvePackageFile(argument) {
  const path = resolve(process.env.INIT_CWD ?? '', argument);
  return /\.kivoapp$/i.test(argument) && existsSync(path) ? path : argument;
}

const checked = program.first ? await runToEnd(program.first.map(name => join(root, name))) : 0;
if (checked === 0 && program.bundles) buildBundles(env);
process.exitCode = checked || (await runToEnd([...program.args, ...rest.map(resolvePackageFile)]));
