import { cacheCompiledCode } from './compile-cache.ts';

cacheCompiledCode();
const { createShell, runProgram } = await import('./startup/program.ts');
await runProgram(createShell());
