import { createShell, runProgram } from './startup/program.ts';

// No top-level `await`: once bundled, the chunks that load later would wait for it for ever.
void runProgram(createShell());
