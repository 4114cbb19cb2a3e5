import { createShell, runProgram } from './startup/program.ts';

void runProgram(createShell());
