import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    include: ['{src,app-renderer,rarezaz,test,scripts}/**/*.test.{ts,tsx}'],
    // Type stripping, the permission model and child processes behave as in the host only in real processes.
    pool: 'forks',
    testTimeout: 20_000,
    reporters: ['default', './scripts/tally-reporter.ts'],
  },
});
