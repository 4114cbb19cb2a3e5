/*
 * Drives the launcher window in a real browser page against a fake host bridge. Each test sets the
 * replies for host channels with `answer`, tells the window about a change with `emit`, and then
 * reads the page or the recorded calls. One page serves all tests, so `beforeEach` resets the
 * common replies and mounts the window anew. Replies have to be set before the event or click that
 * makes the window ask for them. Most checks wait for a text to appear or go, because the window
 * updates asynchronously.
 */
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest';
import type { HostEvent } from '#rarezaz/shared/api.ts';
import { cloudApp, installedApp } from '#test/support/data/listed-apps.ts';
import { openTestPage, type Tested, type TestPage } from '#test/support/pages/page.ts';
import type * as WindowPage from '#test/support/pages/window-page.tsx';

/**
 * Exists only in the page. Functions given to `evaluate` run there and can use it, but they can't
 * see variables of this module unless these are passed as arguments.
 */
declare const window: { tested: Tested<typeof WindowPage> };

const SIGNED_IN = { baseUrl: 'https://kivo.test', loggedIn: true, upgradeRequired: false };
const SIGNED_OUT = { ...SIGNED_IN, loggedIn: false };

/**
 * Shared by all tests, so whatever a test changes on the page itself, such as its size, lasts
 * until it is set back.
 */
let opened: TestPage;
beforeAll(async () => {
  opened = await openTestPage('window-page');
});
afterAll(() => opened.close());

/**
 * The replies are copied into the page and so must be plain data; a pending promise has to be made
 * inside the page instead. A plain string makes the call fail with that text, which the tests then
 * look for on screen.
 */
const answer = (replies: Record<string, unknown>) =>
  opened.page.evaluate(replies => {
    for (const [channel, reply] of Object.entries(replies)) window.tested.answer(channel, reply);
  }, replies);
/**
 * `evaluate` passes a single argument, so the event and its payload travel as a pair. The casts
 * only satisfy the types: any event name can be sent.
 */
const emit = (event: HostEvent, payload?: object) =>
  opened.page.evaluate(([event, payload]) => window.tested.bridge.emit(event as 'apps:changed', payload as never), [
    event,
    payload,
  ] as const);
/**
 * Gives the payloads sent on one channel since the last `mount`, oldest first. An empty array
 * therefore proves that nothing was sent.
 */
const requests = (channel: string) =>
  opened.page.evaluate(
    channel => window.tested.bridge.calls.filter(([name]) => name === channel).map(call => call[1]),
    channel,
  );
const route = () => new URL(opened.page.url()).hash.slice(1);

const text = (content: string) => opened.page.getByText(content, { exact: true });
const button = (name: string) => opened.page.getByRole('button', { name, exact: true });
/**
 * The name may match in part, because a row's button holds more text than the app's name. `first`
 * picks the row itself, since an open row has further buttons in the same list item.
 */
const row = (name: string) => opened.page.getByRole('listitem').getByRole('button', { name }).first();
const list = () => opened.page.getByRole('main').getByRole('list').innerText();
const dialogButton = (name: string) => opened.page.getByRole('alertdialog').getByRole('button', { name });
async function chooseFromMore(name: string): Promise<void> {
  await button('More').click();
  await opened.page.getByRole('menuitem', { name }).click();
}

/** Mounts a new, signed-out launchpad. */
const mount = () =>
  opened.page.evaluate(() => {
    // Rendering null first unmounts the old window, so that no component state carries over. The
    // calls are cleared between the two renders: what the new window requests while mounting is
    // recorded, and what the old one requested is gone.
    const { render, createElement, Window, bridge } = window.tested;
    render(null);
    location.hash = '/';
    bridge.calls.length = 0;
    render(createElement(Window));
  });

beforeEach(async () => {
  const tiers = { tiers: [], creditBalanceMicro: 0 };
  // Comes before `mount`, because the window asks for its lists as soon as it is there. Replies on
  // other channels stay as an earlier test left them.
  await answer({
    'apps.list': [],
    'apps.running': [],
    'sessions.list': [],
    'cloud.apps.list': [],
    'cloud.tierAccess': tiers,
  });
  await mount();
});

describe('the list', () => {
  test('follows the host’s events and the filter, with one row open at a time', async () => {
    await text('Sign in to build apps in Kivo Rarezaz and see your cloud apps here.').waitFor();
    const cloudApps = [cloudApp('Draft', { publishedVersionId: null }), cloudApp('Site', { target: 'web' })];
    // New replies alone change nothing on screen; the three events below make the window ask again
    // for the cloud apps, the installed apps and the running ones.
    await answer({ 'apps.list': [installedApp('Notes')], 'apps.running': ['Notes'], 'cloud.apps.list': cloudApps });
    await emit('cloud:changed', SIGNED_IN);
    await emit('apps:changed');
    await emit('windows:changed');
    // Notes and Draft are the desktop apps and Site is the web app.
    await text('3 apps · 2 desktop / 1 web').waitFor();

    // The sessions have no names, so the list shows shortened ids: twelve times 'b' is found below
    // as eight.
    const sessions = ['a', 'b', 'c', 'd', 'e'].map(id => ({ id: id.repeat(12), name: null, createdAt: '2026-01-01' }));
    await answer({
      'sessions.list': sessions,
      'apps.installFromCloud': { ok: false, reason: 'offline', message: 'Offline' },
    });
    await row('Notes').dblclick();
    await text('bbbbbbbb').dblclick();
    expect(await text('Resume').count()).toBe(4);
    // A single entry proves two things: the double click on the row of Notes opened no window, and
    // the one on the session opened just one.
    expect(await requests('apps.openWindow')).toEqual([{ appId: 'Notes', sessionId: 'b'.repeat(12) }]);
    await answer({ 'sessions.list': [{ id: 'new', name: 'Just closed', createdAt: '2026-01-01' }, ...sessions] });
    await emit('windows:changed');
    await text('Just closed').waitFor();
    await row('Draft').click();
    // This button belongs to Notes, the running app. That it has gone shows that opening Draft
    // closed the other row.
    expect(await button('Switch to window').count()).toBe(0);
    await button('Install').click();
    await text('Offline').waitFor();
    // Draft has no published version, so its draft is requested instead of the latest version.
    expect(await requests('apps.installFromCloud')).toEqual([{ appId: 'Draft', version: 'draft' }]);

    await button('Running 1').click();
    // Notes is the only running app, so one of the three rows is left.
    expect(await opened.page.getByRole('listitem').count()).toBe(1);
    await button('Updates 0').click();
    await text('No apps match this filter.').waitFor();
    await emit('cloud:changed', SIGNED_OUT);
    // Signing out removes the two cloud apps. The filter for updates is still on, yet the summary
    // counts Notes, because it ignores the filter.
    await text('1 app · 1 desktop / 0 web').waitFor();
  });

  test('gets all that it missed while offline when the network is back', async () => {
    await answer({ 'apps.list': [installedApp('Notes', { updatedAt: '2030-01-01' })] });
    await mount();
    // All three requests of a signed-in window fail, so each of them has to be repeated later for
    // the checks at the end to pass.
    await answer({ 'cloud.apps.list': 'Offline', 'cloud.tierAccess': 'Offline', 'cloud.me': 'Offline' });
    await emit('cloud:changed', SIGNED_IN);
    await text('Offline').waitFor();
    await answer({
      'cloud.apps.list': [cloudApp('Draft')],
      'cloud.tierAccess': { tiers: [{ tier: 'basic', state: 'tokens' }], creditBalanceMicro: 0 },
      'cloud.me': { id: 'ada', displayName: 'Ada' },
    });
    // Going offline and back makes the browser fire its `online` event. No host event is sent, so
    // that alone must trigger the new requests.
    for (const isOffline of [true, false]) await opened.page.context().setOffline(isOffline);
    await row('Draft').waitFor();
    // The `s` flag lets the dot match the line breaks between rows. Notes, dated 2030, stays ahead
    // although Draft arrived after it.
    expect(await list()).toMatch(/Notes.*Draft/s);
    await text('Offline').waitFor({ state: 'detached' });
    await button('Basic').waitFor();
    await button('Ada').waitFor();
  });

  test('forgets why a sign-in failed once another one has worked', async () => {
    await answer({ 'cloud.login': 'No browser' });
    // Signed out, the screen has more than one button with this name, hence `first`.
    await button('Sign in').first().click();
    await text('No browser').waitFor();
    // The event stands for a sign-in that worked by any route; the user never dismisses the
    // banner.
    await emit('cloud:changed', SIGNED_IN);
    await text('No browser').waitFor({ state: 'detached' });
  });

  test('says that the service can’t be reached while it doesn’t answer, but takes a late answer', async () => {
    await opened.page.clock.install();
    // The promise is created in the page and held by a handle, since a promise can't be passed in.
    // The test can thus decide when the reply arrives.
    const late = await opened.page.evaluateHandle(() => Promise.withResolvers<unknown>());
    await late.evaluate(({ promise }) => window.tested.answer('cloud.apps.list', promise));
    await emit('cloud:changed', SIGNED_IN);
    // Waits until the request is really out. If the clock moved before that, the time limit would
    // not have started yet and the message would not appear.
    await expect.poll(() => requests('cloud.apps.list')).toHaveLength(1);
    await opened.page.clock.fastForward(15_000);
    await opened.page.getByText("The Kivo service can't be reached.").waitFor();
    // Settles the request that was already reported as failed; its apps must still reach the list.
    await late.evaluate(({ resolve }, list) => resolve(list), [cloudApp('Draft')]);
    await row('Draft').waitFor();
  });

  test('tells how to get the new version of a running app after its update', async () => {
    const updateAvailable = { versionId: 'v2', compatible: true, minHostVersion: '1.0.0' };
    const app = installedApp('Notes', { updateAvailable });
    // `hasOldWindow` says that the old version still has a window open, which is what the notice
    // is about.
    const result = { ok: true, app, hasOldWindow: true };
    await answer({ 'apps.list': [app], 'apps.running': ['Notes'], 'apps.installFromCloud': result });
    await mount();
    await row('Notes').click();
    // A locator looks the text up anew at each wait, so this one serves for all the notices below.
    const notice = opened.page.getByText('"Notes" has been updated. Close its window');
    await button('Update').click();
    await notice.waitFor();
    // Each notice is dismissed before the next step; otherwise the following wait would be met by
    // the old one. The three steps cover an update from the service, a package file and a result
    // that the host sends by itself.
    await button('Dismiss').click();
    await answer({ 'apps.installPackage': result });
    await button('Install .kivoapp…').click();
    await notice.waitFor();
    await button('Dismiss').click();
    await emit('host:install-result', result);
    await notice.waitFor();
    // It would only bring the old version to the front.
    expect(await button('Open').count()).toBe(0);
    // Once the app no longer runs, the advice to close its window is pointless, and the notice has
    // to go without a click.
    await answer({ 'apps.running': [] });
    await emit('windows:changed');
    await notice.waitFor({ state: 'detached' });
  });

  test('keeps an app in its place when it is installed, until the next visit', async () => {
    const cloudApps = [cloudApp('Diary'), cloudApp('Notes')];
    // The date is far ahead, so sorting by date alone would move Notes to the top as soon as it is
    // installed.
    const app = installedApp('Notes', { updatedAt: '2030-01-01' });
    await answer({ 'cloud.apps.list': cloudApps, 'apps.installFromCloud': { ok: true, app } });
    await emit('cloud:changed', SIGNED_IN);
    const size = opened.page.viewportSize() ?? { width: 1280, height: 720 };
    // The panel of an installed app is higher, and no longer fits.
    await opened.page.setViewportSize({ width: 1000, height: 500 });
    await row('Notes').click();
    // Measured before the click, because 'Run' has to appear at the same x and y, under the
    // resting pointer. This covers both the order of the rows and the scroll position.
    const before = await button('Install').boundingBox();
    await button('Install').click();
    // The list changes only after the install was requested, as it would with a real host, and the
    // event makes the window load it.
    await answer({ 'apps.list': [app] });
    await emit('apps:changed');
    await button('Run').waitFor();
    expect(await button('Run').boundingBox()).toMatchObject({ x: before?.x, y: before?.y });
    await opened.page.setViewportSize(size);

    // A new window has no earlier order to keep, so Notes now comes first by its date.
    await mount();
    await emit('cloud:changed', SIGNED_IN);
    await row('Diary').waitFor();
    expect(await list()).toMatch(/Notes.*Diary/s);
  });

  test('shows every failed call in the banner', async () => {
    await answer({
      'apps.list': 'No list',
      'apps.remove': 'No removal',
      'shell.openExternal': 'No browser',
      'cloud.login': 'No login',
    });
    await mount();
    await text('No list').waitFor();
    // `count` doesn't wait, so this holds at the moment the error is shown: a load that failed
    // must not look as if it were still going on.
    expect(await text('Loading…').count()).toBe(0);

    await answer({ 'apps.list': [installedApp('Notes')] });
    await emit('apps:changed');
    await row('Notes').click();
    await chooseFromMore('Open on the web');
    await text('No browser').waitFor();
    await chooseFromMore('Remove');
    await dialogButton('Cancel').click();
    // Cancelling must send nothing. The removal is requested only after the second dialog is
    // confirmed.
    expect(await requests('apps.remove')).toEqual([]);
    await chooseFromMore('Remove');
    await dialogButton('Remove').click();
    await text('No removal').waitFor();
    // `all` takes the buttons present now. Each pass dismisses the banner before it, the first one
    // 'No removal', so that 'No login' must come from the button just clicked.
    for (const signIn of await button('Sign in').all()) {
      await button('Dismiss').click();
      await signIn.click();
      await text('No login').waitFor();
    }

    // A cancelled file choice is not an error: the old banner disappears and no new one takes its
    // place.
    await answer({ 'apps.installPackage': { ok: false, reason: 'cancelled', message: 'cancelled' } });
    await button('Install .kivoapp…').click();
    await button('Dismiss').waitFor({ state: 'detached' });
  });

  test('keeps the names of the apps at 150 % zoom in the smallest window', async () => {
    await answer({ 'apps.list': [installedApp('Notes')] });
    await emit('apps:changed');
    await row('Notes').waitFor();
    const size = opened.page.viewportSize() ?? { width: 1280, height: 720 };
    // Zoom makes the viewport smaller in CSS pixels: at 150 %, 480 × 320 corresponds to a window
    // of 720 × 480.
    await opened.page.setViewportSize({ width: 480, height: 320 });
    // Text that is cut off is wider than its box, so 0 means that the whole name is visible. The
    // size is restored before the check, so that a failure here doesn't pass the small window on
    // to later tests.
    const hidden = await text('Notes').evaluate(name => name.scrollWidth - name.clientWidth);
    await opened.page.setViewportSize(size);
    expect(hidden).toBe(0);
  });

  test('shows everything that an app can do', async () => {
    const abilities = ['read.documents', 'write.documents', 'clipboard', 'internet'] as const;
    await answer({ 'apps.list': [installedApp('Notes', { abilities })] });
    await emit('apps:changed');
    await row('Notes').click();
    const isCut = (value: HTMLElement) => value.scrollWidth > value.clientWidth;
    // One sentence for each ability, in the same order. They are found as a single text joined by
    // ' · ', which must not be cut off.
    const sentences = [
      'Read the files in your Documents folder',
      'Create and change files in your Documents folder',
      'Read and replace what you have copied',
      'Exchange data with the internet',
    ];
    expect(await text(sentences.join(' · ')).evaluate(isCut)).toBe(false);
  });

  test('adds and removes a launcher shortcut', async () => {
    await answer({ 'apps.list': [installedApp('Notes')] });
    await emit('apps:changed');
    await row('Notes').click();
    await chooseFromMore('Add to app menu');
    await opened.page.getByText('"Notes" now opens from the app menu without starting Kivo Rarezaz').waitFor();
    // `launcherPath` is what turns the menu entry from adding into removing, so the list has to be
    // loaded again before the second choice.
    await answer({ 'apps.list': [installedApp('Notes', { launcherPath: '/notes.desktop' })] });
    await emit('apps:changed');
    await chooseFromMore('Remove from app menu');
    await text('Removed the shortcut for "Notes".').waitFor();
  });
});

test('an install reports its failure also when the user has moved on to another screen', async () => {
  // The failing reply for the Builder gives a text to wait for, which proves that the other screen
  // is up.
  await answer({ 'cloud.apps.list': [cloudApp('Draft')], 'builder.open': 'Not needed here' });
  await emit('cloud:changed', SIGNED_IN);
  await row('Draft').click();
  // Returns the resolver as a handle and leaves the install pending, so that the user can move on
  // before it ends.
  const finish = await opened.page.evaluateHandle(() => {
    const { promise, resolve } = Promise.withResolvers();
    window.tested.answer('apps.installFromCloud', promise);
    return resolve;
  });
  await button('Install').click();
  await button('Continue building').click();
  await text('Not needed here').waitFor();
  await finish.evaluate(resolve => resolve({ ok: false, reason: 'offline', message: 'Offline' }));
  await text('Offline').waitFor();
  // The failure is shown where the user is now and doesn't bring them back to the launchpad.
  expect(await route()).toBe('/build/Draft');
});

test('the composer creates an app and hands its prompt and tier to the Builder', async () => {
  const { page } = opened;
  const box = page.getByRole('textbox');
  expect(await box.isDisabled()).toBe(true);
  // One tier for each state: with tokens left, locked, and paid from credit. The menu rounds
  // 12,345 tokens to '12k'.
  const tiers = [
    { tier: 'basic', state: 'tokens', remainingTokens: 12_345, capTokens: 20_000 },
    { tier: 'advanced', state: 'locked', remainingTokens: 0, capTokens: 0 },
    { tier: 'pro', state: 'credit', remainingTokens: 0, capTokens: 0 },
  ];
  await answer({
    'cloud.tierAccess': { tiers, creditBalanceMicro: -5 },
    'cloud.apps.create': 'No AI',
    'builder.open': 'Not needed here',
    'builder.sessions.list': [],
  });
  await emit('cloud:changed', SIGNED_IN);

  await button('Basic').click();
  const items = page.getByRole('menuitemradio');
  // `allTextContents` joins the parts of an item without spaces, hence 'Basic12k left'.
  expect(await items.allTextContents()).toEqual([
    'Basic12k left',
    'Advanced (retired)LockedDaily tokens used up and no credit',
    'ProUses creditUses credit, or upgrade for a daily allowance',
  ]);
  // Skips the locked tier.
  await page.keyboard.press('ArrowDown');
  expect(await page.getByRole('tooltip').last().textContent()).toMatch(/^Pro: .*Credit left: 0\.00$/);
  await page.keyboard.press('Enter');
  await button('Web').click();

  // Blank text comes first, so that undoing the typed word must restore exactly these two spaces,
  // and the Enter after that must not send them.
  await box.fill('  ');
  await box.press('End');
  await box.pressSequentially('diary');
  await box.press('Control+z');
  expect(await box.inputValue()).toBe('  ');
  await box.press('Enter');
  await box.fill(' A diary');
  await box.press('Shift+Enter');
  // An Enter that confirms a word in an input method carries `isComposing` and must not send.
  // Shift+Enter before it only adds a line break.
  await box.dispatchEvent('keydown', { key: 'Enter', isComposing: true });
  expect(await requests('cloud.apps.create')).toEqual([]);
  await box.press('Enter');
  await text('No AI').waitFor();
  // After a failure the text is still there as typed, with the leading space and the line break
  // from Shift+Enter.
  expect(await box.inputValue()).toBe(' A diary\n');

  await answer({ 'cloud.apps.create': { appId: 'new' } });
  // Read the prompt before the Builder screen mounts and takes it.
  const stashed = page.evaluate(
    () =>
      new Promise(resolve =>
        navigation.addEventListener('navigate', () => resolve(window.tested.takeNewAppPrompt('new')), { once: true }),
      ),
  );
  // `stashed` has not been awaited, so its listener is waiting when this click causes the
  // navigation. Awaiting it earlier would never end.
  await button('Start building').click();
  // The prompt is trimmed on its way to the Builder: ' A diary' with its line break becomes 'A
  // diary'.
  expect(await stashed).toEqual({ prompt: 'A diary', modelTier: 'pro' });
  expect((await requests('cloud.apps.create')).at(-1)).toEqual({ target: 'web' });
  await expect.poll(route).toBe('/build/new');
});

test('the account menu signs in with a token, follows a change of account and signs out', async () => {
  await answer({ 'cloud.setToken': 'empty token', 'cloud.me': { id: '1' }, 'cloud.logout': SIGNED_OUT });
  await button('Paste a token…').click();
  // Submits the empty field. The failure leaves the field focused, so the token can be typed next
  // without a click; the '\n' in it presses Enter.
  await opened.page.keyboard.press('Enter');
  await text('empty token').waitFor();
  await answer({ 'cloud.setToken': SIGNED_IN });
  await opened.page.keyboard.type('kv_1\n');
  // The account has only an id and no name to show, so the button says 'Signed in'.
  await button('Signed in').click();
  expect((await requests('cloud.setToken')).at(-1)).toEqual({ token: 'kv_1' });
  expect(await opened.page.getByRole('menuitem').allTextContents()).toEqual(['Open Kivo on the web', 'Sign out']);

  await answer({ 'cloud.me': { id: '2', username: 'grace', role: 'admin' }, 'cloud.apps.list': [cloudApp('Hers')] });
  // The status is the same as before, but the account behind it has changed, so the name and the
  // apps must be fetched again. The menu stays open, and the admin role adds a third entry.
  await emit('cloud:changed', SIGNED_IN);
  await button('@grace').waitFor();
  await row('Hers').waitFor();
  expect(await opened.page.getByRole('menuitem').count()).toBe(3);
  await text('Sign out').click();
  await button('Paste a token…').waitFor();
});

test.each([
  [
    { phase: 'unsupported', reason: 'move-to-applications' },
    'Move to Applications to turn on automatic updates',
    'updater.moveToApplications',
  ],
  [{ phase: 'idle', checkedAt: null }, 'Check for updates', 'updater.openWindow'],
  [{ phase: 'idle', checkedAt: '2026-01-01' }, 'Up to date', 'updater.openWindow'],
  [{ phase: 'downloading', version: '2.0.0', percent: 40 }, 'Downloading 2.0.0 (40%)', 'updater.openWindow'],
  [{ phase: 'ready', version: '2.0.0' }, 'Restart to update', 'updater.install'],
  [{ phase: 'error', message: 'Offline' }, 'Retry', 'updater.openWindow'],
])('the footer shows the update state %j as "%s", which calls %s', async (state, label, channel) => {
  // The footer gets its state from this event alone. One call is expected in total, because
  // `mount` has emptied the record.
  await emit('host:update-state', state);
  await button(label).click();
  expect(await requests(channel)).toHaveLength(1);
});
