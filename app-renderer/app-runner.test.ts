import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import type { ActionList } from '#platform/dsl/actions.ts';
import type { PageNode } from '#platform/dsl/app-spec.ts';
import { type AppStage, openAppStage } from '#test/app-stage.ts';

let stage: AppStage;
const calls: string[] = [];
beforeAll(async () => {
  stage = await openAppStage({ runOperation: ({ operation, origin }) => void calls.push(`${operation} (${origin})`) });
});
afterAll(() => stage.close());
beforeEach(() => {
  calls.length = 0;
  stage.saved.length = 0;
});

const call = (operation: string): ActionList => [{ type: 'operation.call', operation }];
const page = (text: string, onMount?: ActionList): PageNode => ({
  type: 'Page',
  onMount,
  children: [
    { type: 'Text', content: text },
    { type: 'Button', label: 'Next', onClick: [{ type: 'navigate', to: 'second' }] },
    { type: 'Button', label: 'Back', onClick: [{ type: 'navigate', to: 'first' }] },
  ],
});
const shown = () => stage.page.textContent('.kivo-text');
const press = (name: string) => stage.page.getByRole('button', { name }).click();

test('a session starts once, and each of its pages once', async () => {
  const spec = {
    session: { scope: 'app' as const, onCreate: call('start') },
    pages: { first: page('first', call('one')), second: page('second', call('two')) },
  };
  await stage.show(spec);
  await expect.poll(() => calls).toEqual(['start (mount)', 'one (mount)']);
  await press('Next');
  await expect.poll(shown).toBe('second');
  await press('Back');
  await press('Next');
  await expect.poll(() => calls).toEqual(['start (mount)', 'one (mount)', 'two (mount)']);

  // The session remembers its start although nothing else in its state changed since.
  await stage.show({ ...spec, pages: { first: page('first') } });
  await expect.poll(() => stage.saved.at(-1), { timeout: 5000 }).toEqual({ __onCreateRan: true });
  calls.length = 0;
  await stage.show(spec, { initialState: stage.saved.at(-1) });
  await expect.poll(() => calls).toEqual(['one (mount)']);
});

test('the last change is saved although the window closes right after it', async () => {
  await stage.showNodes([{ type: 'TextInput', label: 'Name', bindTo: 'name' }]);
  await stage.page.getByLabel('Name').fill('Ann');
  await stage.page.evaluate(() => window.dispatchEvent(new PageTransitionEvent('pagehide')));
  await expect.poll(() => stage.saved).toEqual([{ name: 'Ann' }]);
});

test('an app that failed to be drawn comes back with its state', async () => {
  await stage.showNodes([{ type: 'Text', content: '{{ state.name }}' }], { name: 'Ann' });
  await stage.setState('name', 'Bea');
  await stage.setState('blown', true);
  await expect.poll(() => stage.page.getByRole('alert').textContent()).toContain('the fuse has blown');
  await stage.setState('blown', false);
  await press('Retry');
  await expect.poll(shown).toBe('Bea');
});

test.each([
  [{}, 'second'],
  [{ __page: 'gone' }, 'second'],
  [{ __page: 'first' }, "You don't have access to this page"],
])('whom the first page keeps out, with the state %j', async (initialState, expected) => {
  const viewer = { kind: 'user' as const, id: 'u', name: null, avatar: null, isOwner: false, roles: [] };
  const access = { roles: [], pages: { first: 'owner' as const } };
  await stage.show({ access, pages: { first: page('first'), second: page('second') } }, { initialState, viewer });
  await expect.poll(() => stage.page.textContent('#root')).toContain(expected);
});

test('an app without pages says so', async () => {
  await stage.show({ pages: {} });
  await expect.poll(() => stage.page.textContent('#root')).toBe('App has no pages.');
});

test('the time passes for whoever reads it, also in a condition', async () => {
  const later = Date.now() + 1500;
  await stage.showNodes([{ type: 'Text', content: 'Time is up', showIf: `now > ${later}` }]);
  expect(await stage.page.textContent('#root')).toBe('');
  await expect.poll(shown, { timeout: 5000 }).toBe('Time is up');
});

test('the desktop hears of changes, and commands run what the app declares', async () => {
  const add: ActionList = [{ type: 'state.set', target: 'n', value: '{{ state.n + 1 }}' }];
  const menu = [
    { label: { en: 'File', ja: 'ファイル' }, items: [{ label: 'Add', actions: add, enabled: 'state.n < 2' }] },
  ];
  const meta = { id: 'app', name: 'App', target: 'rarezaz' as const, rarezaz: { menuBar: menu, dockBadge: 'state.n' } };
  await stage.show({ meta, pages: { home: page('{{ state.n }}') } }, { initialState: { n: 0 } });
  const models = async () =>
    (await stage.heard()).models.map(({ menuBar, dockBadge }) => [menuBar?.[0]?.items, dockBadge]);
  const item = { id: 'menu:0.0', label: 'Add' };
  await expect.poll(models).toEqual([[[{ ...item, enabled: true }], '']]);
  await stage.setState('other', 1);
  for (const id of ['menu:0.0', 'menu:0.1', 'menu:0.0']) await stage.sendCommand(id);
  await expect.poll(shown).toBe('2');
  await expect.poll(models).toEqual([
    [[{ ...item, enabled: true }], ''],
    [[{ ...item, enabled: true }], '1'],
    [[{ ...item, enabled: false }], '2'],
  ]);
});
