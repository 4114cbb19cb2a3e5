import { expect, test } from 'vitest';
import { writeReference } from './reference.ts';

test('the reference for authors is up to date; `npm test -- reference -u` writes it', async () => {
  await expect(writeReference()).toMatchFileSnapshot('../docs/reference.md');
});
