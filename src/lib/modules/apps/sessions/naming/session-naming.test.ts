/*
 * Checks how `runSessionNaming` chooses between the app's expression, the model and the prompt,
 * with a stub in place of the model step. Each test starts from an unnamed, unlocked session whose
 * state is known, and `naming` builds a request for it that a test overrides in part. The table
 * compares both the returned name and the stored row, since the lock decides whether a later run
 * may rename the session. The last test calls `buildContextText` directly and needs no model.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { addApp, addUser, openPlatformData } from '#test/support/data/platform-data.ts';
import { renameSessionByUser } from '../session-names.ts';
import { createSession, getSession } from '../session-store.ts';
import { buildContextText, runSessionNaming } from './session-naming.ts';
import type { SessionNamingRequest, TitleOutcome } from './types.ts';

let data: ReturnType<typeof openPlatformData>;
let sessionId: string;

beforeEach(async () => {
  data = openPlatformData();
  await addApp('app', await addUser('ada'));
  // The state's topic differs from the request's field `Roses`, so the resulting name shows which
  // source it came from.
  ({ id: sessionId } = await createSession('ada', 'app', { userId: 'ada', initialState: { topic: 'Spring plants' } }));
});
afterEach(() => data.close());

const naming = (values: Partial<SessionNamingRequest>): SessionNamingRequest => ({
  tenantId: 'ada',
  appId: 'app',
  sessionId,
  owner: { kind: 'user', id: 'ada' },
  sponsored: false,
  viewer: null,
  planCode: null,
  context: { kind: 'fields', fields: { topic: 'Roses' } },
  ...values,
});
/**
 * The double space and the line break show that the fallback name is normalized when stored: it
 * becomes `Plan my garden`.
 */
const prompt = { kind: 'prompt', text: 'Plan  my\ngarden' } as const;

test.each<{
  name: string;
  request: Partial<SessionNamingRequest>;
  /**
   * What the stub answers. If it is left out, the model must not be asked at all.
   */
  says?: TitleOutcome;
  named: string | null;
  locked?: boolean;
}>([
  {
    name: "the app's own expression asks no model",
    request: { titleHint: { expression: 'state.topic' } },
    named: 'Spring plants',
    locked: true,
  },
  {
    name: 'a blank expression leaves it to the model',
    request: { titleHint: { expression: 'state.none', from: ['topic'] } },
    says: { kind: 'named', name: 'Roses' },
    named: 'Roses',
    locked: true,
  },
  {
    name: 'a preliminary name may be replaced',
    request: { context: prompt, preliminary: true },
    says: { kind: 'named', name: 'Garden' },
    named: 'Garden',
    locked: false,
  },
  {
    name: 'a silent model leaves the words of the prompt',
    request: { context: prompt },
    says: { kind: 'error' },
    named: 'Plan my garden',
    locked: false,
  },
  {
    name: 'a silent model names nothing from fields',
    request: { titleHint: { from: ['topic'] } },
    says: { kind: 'error' },
    named: null,
  },
  { name: 'without a text nobody is asked', request: { titleHint: { from: ['constructor', 'other'] } }, named: null },
])('$name', async ({ request, says, named, locked = false }) => {
  const llm = vi.fn(async () => says ?? { kind: 'skip' as const });
  expect(await runSessionNaming(naming(request), { llm })).toEqual({ name: named });
  expect(llm).toHaveBeenCalledTimes(says ? 1 : 0);
  // Reads the row back, because the returned name alone doesn't show the lock. A session that
  // stays unnamed must also stay unlocked.
  expect(await getSession('ada', 'app', sessionId)).toMatchObject({ name: named, nameLocked: locked });
});

test('a user-set name is kept, and a throwing title step changes nothing', async () => {
  // A rejected step differs from an `error` outcome: it leaves `findName` at once, so even a
  // prompt isn't used as the name.
  const failing = { llm: async () => Promise.reject(new Error('gateway')) };
  expect(await runSessionNaming(naming({ context: prompt }), failing)).toEqual({ name: null });
  await renameSessionByUser('ada', sessionId, 'Mine');
  // The expression would yield `Spring plants`, but the lock is checked before it is evaluated. No
  // stub is needed, as the model step isn't reached.
  expect(await runSessionNaming(naming({ titleHint: { expression: 'state.topic' } }))).toEqual({ name: null });
});

test('a model sees only the listed fields, as text', () => {
  // Only `note`, `count` and `done` give lines, in the order of `from`. The blank text, the list
  // and null are dropped, and `secret` isn't listed. Spaces inside a field are kept, unlike those
  // of a prompt.
  const fields = { count: 3, done: false, secret: 'x', note: ' a  b ', blank: ' ', list: [1], none: null };
  const titleHint = { from: ['note', 'count', 'done', 'blank', 'list', 'none'] };
  expect(buildContextText(naming({ titleHint, context: { kind: 'fields', fields } }))).toBe(
    'note:  a  b \ncount: 3\ndone: false',
  );
  expect(buildContextText(naming({ context: { kind: 'prompt', text: 'x'.repeat(3000) } }))).toHaveLength(2000);
});
