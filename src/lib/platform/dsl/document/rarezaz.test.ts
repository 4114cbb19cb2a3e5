import { expect, test } from 'vitest';
import { resolveSessionsMode } from './rarezaz.ts';

test.each([
  [{ sessions: 'documents' as const }, 'single' as const, 'documents'],
  [undefined, 'single' as const, 'hidden'],
  [{}, undefined, 'switcher'],
])('the sessions of %j with the mode %s', (declared, mode, expected) => {
  expect(resolveSessionsMode(declared, mode)).toBe(expected);
});
