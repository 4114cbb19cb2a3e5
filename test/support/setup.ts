import { afterAll, inject, vi } from 'vitest';

declare module 'vitest' {
  interface ProvidedContext {
    waitTimeout: number;
  }
}

// Vitest has no setting for the timeout of `vi.waitFor`, and its one second is too short for a loaded machine.
const { waitFor } = vi;
vi.waitFor = (check, options = inject('waitTimeout')) => waitFor(check, options);

// The next test file runs in the same process.
afterAll(() => {
  vi.waitFor = waitFor;
  vi.useRealTimers();
  vi.unstubAllEnvs();
  vi.unstubAllGlobals();
});
