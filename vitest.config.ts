import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    globalSetup: './scripts/build-test-pages.js',
    include: ['{src,app-renderer,rarezaz,test,scripts,demo-service}/**/*.test.{js,ts,tsx}'],
    // Type stripping, the permission model and child processes behave as in the host only in real processes.
    pool: 'forks',
    env: {
      // Hosts under test stay out of the person's own session, where their keyring and their windows are.
      ...{ DBUS_SESSION_BUS_ADDRESS: '', XDG_RUNTIME_DIR: '', DISPLAY: '', WAYLAND_DISPLAY: '' },
      // And they speak English, whatever the person speaks.
      ...{ LC_ALL: 'C.UTF-8', LANGUAGE: '' },
    },
    setupFiles: ['./test/support/setup.ts'],
    // For machines that have much else to do: who waits for nothing waits no longer for it.
    expect: { poll: { timeout: 60_000 } },
    testTimeout: 300_000,
    hookTimeout: 300_000,
    reporters: ['default', './scripts/tally-reporter.ts'],
  },
});
