import { expect, test } from 'vitest';
import { AppSpecSchema } from '#platform/dsl/document/app-spec.ts';
import { authorHints } from '#platform/dsl/loading/author-hints.ts';
import { writeReference } from './reference.ts';
import { EXAMPLE_DOCUMENT } from './reference-example.ts';

test('the reference for authors is up to date; `npm test -- reference -u` writes it', async () => {
  await expect(writeReference()).toMatchFileSnapshot('../docs/reference.md');
});

test("the reference's app is a valid document without mistakes", () => {
  // Validation drops misspelt fields silently.
  expect(AppSpecSchema.parse(EXAMPLE_DOCUMENT)).toMatchObject(EXAMPLE_DOCUMENT);
  expect(authorHints(EXAMPLE_DOCUMENT)).toEqual([]);
});
