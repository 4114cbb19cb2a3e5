import { createShell, runProgram } from './startup/program.ts';

await runProgram(createShell());
