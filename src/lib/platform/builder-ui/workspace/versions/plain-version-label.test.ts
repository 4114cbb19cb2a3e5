import { expect, test } from 'vitest';
import { plainVersionLabel } from './plain-version-label.ts';

test.each([
  ['## **Added** a `Table`\n\n- rows\n  * nested\n• dots\n12. last ', 'Added a Table rows nested dots last'],
  ['**1.** bold marker', 'bold marker'],
  ['#tag and -5 and 1.5 - kept', '#tag and -5 and 1.5 - kept'],
  ['####### seven', '####### seven'],
])('%j becomes %j', (label, plain) => {
  expect(plainVersionLabel(label)).toBe(plain);
});
