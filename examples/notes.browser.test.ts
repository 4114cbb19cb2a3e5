/*
 * Runs the notes app in a browser stage against an in-memory store and checks when typed text is
 * saved, kept or replaced. The app's operations end up in `runOperation`, which reads and replaces
 * `rows`, so tests change `rows` to alter stored data and read it to see what was saved.
 * `isDiskFull` makes updates fail and is not reset between tests, so a test that sets it must
 * clear it.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import type { AppSpec } from '#platform/dsl/document/app-spec.ts';
import { type AppStage, openAppStage } from '#test/support/pages/app-stage.ts';
import NOTES from './notes.json' with { type: 'json' };

interface Update {
  readonly where: { readonly _id: string };
  readonly patch: object;
}

const EMPTY_NOTES = ['Ann', 'Bea'].map(title => ({ _id: title, title, body: '', folder: 'inbox', pinned: false }));
let rows = EMPTY_NOTES;
let isDiskFull = false;

let stage: AppStage;
beforeAll(async () => {
  stage = await openAppStage({
    runOperation({ operation, params }) {
      if (operation === 'platform.db.query') return rows;
      const { where, patch } = params as unknown as Update;
      const isMatch = ({ _id }: { readonly _id: string }) => _id === where._id;
      // Throws before `rows` changes, so a failed save leaves the stored text as it was.
      if (isDiskFull && rows.some(isMatch)) throw new Error('The disk is full.');
      // Copies instead of mutating, because `rows` starts out as `EMPTY_NOTES` itself, which
      // `beforeEach` reuses.
      rows = rows.map(row => (isMatch(row) ? { ...row, ...patch } : row));
      return { updated: rows.filter(isMatch).length };
    },
  });
});
afterAll(() => stage.close());
beforeEach(async () => {
  rows = EMPTY_NOTES;
  await stage.show(NOTES as unknown as AppSpec, { initialState: NOTES.session.initialState });
});

const open = (title: string) => stage.page.getByRole('option', { name: title }).click();
const textField = () => stage.page.getByRole('textbox', { name: 'Text' });

test('a text that could not be saved stays open until it is', async () => {
  const text = textField();
  await open('Ann');
  isDiskFull = true;
  await text.fill('Tea');
  await open('Bea');
  await stage.page.getByText('The disk is full.').last().waitFor();
  expect(await text.inputValue()).toBe('Tea');
  isDiskFull = false;
  await open('Bea');
  await expect.poll(() => text.inputValue()).toBe('');
  expect(rows.map(({ body }) => body)).toEqual(['Tea', '']);
});

test('the open note has its stored text after a crash, whose last seconds the session lacks', async () => {
  rows = rows.map(row => ({ ...row, body: 'saved' }));
  // The session stopped at "sav" while the store already holds "saved"; the longer, stored text
  // must win.
  const note = { ...rows[0], body: 'sav', unsaved: { body: 'sav' } };
  await stage.show(NOTES as unknown as AppSpec, { initialState: { ...NOTES.session.initialState, note } });
  await expect.poll(() => textField().inputValue()).toBe('saved');
});

test('leaving a note keeps what another window has written in it', async () => {
  rows = rows.map(row => ({ ...row, body: 'old' }));
  await open('Ann');
  await textField().fill('mine');
  // Waits for the app's own save, which could otherwise land after the next line and overwrite
  // "theirs".
  await expect.poll(() => rows[0]?.body).toBe('mine');
  rows = rows.map(row => ({ ...row, body: 'theirs' }));
  // Loads the rows again.
  await stage.page.getByRole('switch', { name: 'Pinned' }).click();
  await open('Bea');
  await expect.poll(() => textField().inputValue()).toBe('theirs');
  // A first body of "mine" here would mean that leaving Ann wrote the old text back.
  expect(rows.map(({ body }) => body)).toEqual(['theirs', 'theirs']);
});
