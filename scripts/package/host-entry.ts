// The entry point of the bundled host. It has no compile cache: that is keyed by path, and an image is mounted at a new
// path on every run.
import { createShell, runProgram } from '#rarezaz/main/startup/program.ts';

// No top-level `await`: a lazily loaded chunk that imports from this one would wait for it for ever.
void runProgram(createShell());
