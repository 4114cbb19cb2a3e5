// `npm run bench [name…]`: prints every figure as a ratio to its limit. The run fails if a ratio exceeds 1.
import { spawnSync } from 'node:child_process';
import { readdirSync } from 'node:fs';
import type { Bench } from './support/measure.ts';

const wanted = process.argv.slice(2);
const files = readdirSync(import.meta.dirname)
  .filter(name => name.endsWith('.bench.ts'))
  .filter(name => wanted.length === 0 || wanted.some(word => name.includes(word)))
  .sort();
if (files.length === 0) throw new Error(`No benchmark is named like ${wanted.join(' or ')}`);

/** In a process of its own, or what earlier benchmarks have left in memory would slow it down. */
function runAlone(file: string): void {
  const { status } = spawnSync(process.execPath, [...process.execArgv, import.meta.filename, file], {
    stdio: 'inherit',
  });
  if (status !== 0) process.exitCode = 1;
}

async function run(file: string): Promise<void> {
  const { default: bench } = (await import(`./${file}`)) as { default: Bench };
  console.log(file.replace('.bench.ts', ''));
  for (const { name, measured, limit, unit, atLeast = false } of await bench()) {
    const ratio = atLeast ? limit / measured : measured && measured / limit;
    if (!(ratio <= 1)) process.exitCode = 1;
    const amounts = `${measured.toFixed(2)} ${unit}, ${atLeast ? 'at least' : 'at most'} ${limit.toFixed(2)}`;
    console.log(`  ${ratio.toFixed(2)}  ${ratio <= 1 ? '  ' : '! '}${name} (${amounts})`);
  }
}

if (files.length === 1) await run(files[0] as string);
else files.forEach(runAlone);
