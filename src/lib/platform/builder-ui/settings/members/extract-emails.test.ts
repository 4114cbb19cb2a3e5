/*
 * Pins down how addresses are found in pasted text and what text is left once some of them are
 * taken out.
 */
import { expect, test } from 'vitest';
import { extractEmails, withoutEmails } from './extract-emails.ts';

// Addresses that differ only in case count as one, and the first spelling is kept. Closing dots
// are cut off, so "a@." yields "a@", and something must stand before the "@" or after it in the
// loosest cases.
test.each([
  ['Ada <Ada@x.org>, ada@X.org; bo@y.org。', ['Ada@x.org', 'bo@y.org']],
  ['a@x，b@x；c@x、"d@x" \'e@x\' (f@x)\u3000g@x...', ['a@x', 'b@x', 'c@x', 'd@x', 'e@x', 'f@x', 'g@x']],
  ['@x.org a@ @ @@ nobody', []],
  ['a@b@c @a@b @@@ a@.', ['a@b@c', '@a@b', '@@@', 'a@']],
])('finds in %j: %j', (text, emails) => {
  expect(extractEmails(text)).toEqual(emails);
});

// A removed address takes the name beside it along, as with "Anna Berg", and the case doesn't
// matter.
test.each([
  ['anna@x.test, bob.example.com, carl @x.test', ['anna@x.test'], 'bob.example.com\ncarl @x.test'],
  ['Ada L. <Ada@x.org>; "ada@X.org."\nBo <bo@y.org>', ['ada@x.org'], 'Bo <bo@y.org>'],
  ['Anna Berg\tanna@x.org\nCarl\tcarl.x.org', ['anna@x.org'], 'Carl\tcarl.x.org'],
  ['a@x (b@x) c.x', ['a@x'], 'b@x c.x'],
])('leaves of %j without %j: %j', (text, emails, rest) => {
  expect(withoutEmails(text, emails)).toBe(rest);
});

// Each address is listed twice, so a limit that counted repeats would stop after 25.
test('takes the first 50 distinct addresses', () => {
  const emails = Array.from({ length: 60 }, (_, index) => `p${index}@x.org`);
  expect(extractEmails(emails.map(email => `${email} ${email}`).join('\n'))).toEqual(emails.slice(0, 50));
});

// With a backtracking pattern each of these takes minutes, far beyond the test's timeout.
test('copes with a paste of a million characters', () => {
  // The long run without an "@" must give nothing, while the dots within the second word must
  // stay.
  const dotted = `a@${'.'.repeat(1_000_000)}b`;
  expect(extractEmails(`${'a'.repeat(1_000_000)} ${dotted}`)).toEqual([dotted]);
});
