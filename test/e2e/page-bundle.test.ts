/*
 * Searches the built page scripts for a text that only React's production build has, and for one
 * that only its development build has.
 */
import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';

test("the pages that a test run builds, and `npm start` reuses, hold React's production build", () => {
  const scripts = globSync(join(import.meta.dirname, '../../dist/pages/**/*.js')).map(file =>
    readFileSync(file, 'utf8'),
  );
  // Fails when no script was found as well, where the next check alone would pass.
  expect(scripts.some(script => script.includes('Minified React error'))).toBe(true);
  expect(scripts.some(script => script.includes('Download the React DevTools'))).toBe(false);
});
