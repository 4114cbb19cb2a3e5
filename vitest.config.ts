import { availableParallelism } from 'node:os';
import { defaultExclude, defineConfig, type TestProjectInlineConfiguration } from 'vitest/config';

const BROWSER_TESTS = ['**/*.browser.test.{ts,tsx}'];
const E2E_TESTS = ['**/*.e2e.test.ts', 'test/{e2e,durability}/**/*.test.ts'];

/** Timeouts leave room for a loaded machine; a passing test never waits for them. */
function project(timeout: number, test: TestProjectInlineConfiguration['test']): TestProjectInlineConfiguration {
  const waitTimeout = timeout / 3;
  const timeouts = { testTimeout: timeout, hookTimeout: timeout, expect: { poll: { timeout: waitTimeout } } };
  return { extends: true, test: { ...timeouts, provide: { waitTimeout }, ...test } };
}

export default defineConfig({
  test: {
    // People's own apps aren't part of the project.
    exclude: [...defaultExclude, 'my-apps/**'],
    // Type stripping, the permission model and child processes behave as in the host only in real processes.
    pool: 'forks',
    // Starting a process and importing the modules again for each file took as long as the unit tests themselves.
    isolate: false,
    // The default leaves one core free, so two cores would run one file at a time.
    maxWorkers: Math.max(2, availableParallelism() - 1),
    env: {
      // Keep hosts under test out of the developer's own apps, desktop session and keyring.
      KIVO_EXAMPLES_DIR: 'examples',
      ...{ DBUS_SESSION_BUS_ADDRESS: '', XDG_RUNTIME_DIR: '', DISPLAY: '', WAYLAND_DISPLAY: '' },
      // Tests expect English.
      ...{ LC_ALL: 'C.UTF-8', LANGUAGE: '' },
    },
    setupFiles: ['./test/support/setup.ts'],
    reporters: ['default', './scripts/tally-reporter.ts'],
    projects: [
      project(60_000, {
        name: 'unit',
        include: ['**/*.test.{js,ts,tsx}'],
        exclude: [...BROWSER_TESTS, ...E2E_TESTS],
        // West of UTC, where a date that is parsed as UTC midnight shows as the previous day.
        env: { TZ: 'America/New_York' },
      }),
      project(120_000, { name: 'browser', include: BROWSER_TESTS, globalSetup: './test/support/pages/page-host.ts' }),
      project(240_000, {
        name: 'e2e',
        include: E2E_TESTS,
        // The X11 library keeps the atoms of one display for the whole process, and these tests open several.
        isolate: true,
        globalSetup: './scripts/build-test-bundles.js',
      }),
    ],
  },
});
