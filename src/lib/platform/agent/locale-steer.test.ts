/*
 * Pins the wording of the language instruction and the fallback to the raw code when
 * `Intl.DisplayNames` throws for a malformed one.
 */
import { expect, test } from 'vitest';
import { buildLocaleSteer, displayLanguage } from './locale-steer.ts';

test('a prompt names the language of the reply', () => {
  expect(buildLocaleSteer('zh-Hans')).toMatch(/^Reply to the user in Simplified Chinese\. Tool calls, /);
  expect(displayLanguage('not a code')).toBe('not a code');
});
