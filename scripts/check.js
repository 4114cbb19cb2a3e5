// Runs the static checks in parallel. `--fix` applies formatting and safe lint fixes.
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { node, root, setUp } from './setup.js';

const env = setUp();
const biome = ['check', '--error-on-warnings', ...(process.argv.includes('--fix') ? ['--write'] : [])];
// The checks run side by side. Parallel type checkers would only do much of the work twice.
const tsc = (...args) => [join(root, 'node_modules/typescript/bin/tsc'), ...args, '--singleThreaded'];
const checks = {
  types: tsc(),
  // Again per environment, each with only its own globals.
  'types of shared code': tsc('--project', 'tsconfig/everywhere.json'),
  'types of pages': tsc('--project', 'tsconfig/pages.json'),
  'types of the host': tsc('--build', 'tsconfig/host.json'),
  lint: [join(root, 'node_modules/@biomejs/biome/bin/biome'), ...biome],
  imports: [join(root, 'scripts/check-imports.js')],
  'unused files and packages': [join(root, 'node_modules/knip/bin/knip.js'), '--no-progress'],
};

const results = Object.entries(checks).map(
  ([name, args]) =>
    new Promise(done => {
      const child = spawn(node, args, { cwd: root, env });
      let output = '';
      for (const stream of [child.stdout, child.stderr]) stream.on('data', text => (output += text));
      child.on('close', code => {
        if (code !== 0) console.error(`${output}\n${name}: failed`);
        done(code === 0);
      });
    }),
);
const passed = (await Promise.all(results)).every(Boolean);
if (passed) console.log('Types, lint and imports are in order.');
process.exitCode = passed ? 0 : 1;
