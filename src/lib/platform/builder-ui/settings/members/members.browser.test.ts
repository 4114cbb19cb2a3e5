/*
 * Drives the members panel in a page against a fake service and compares what the panel shows,
 * what it sent and what the service holds. One stage serves the whole file, while each test adds
 * an app of its own. Requests can be held, failed or robbed of their reply, which makes the
 * moments between a click and its answer testable.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { MemberListItem } from '#rarezaz/shared/app-console.ts';
import { dropConnection } from '#test/fakes/cloud-service.ts';
import { PanelStage } from '#test/support/pages/panel-stage.ts';

let stage: PanelStage;
beforeAll(async () => {
  stage = await PanelStage.start();
});
afterAll(() => stage.close());

const GENERIC = 'Something went wrong — try again.';
/**
 * The second role has an empty label, so the tests find its chip by its id.
 */
const roles = [
  { id: 'manager', label: { ja: '店長', en: 'Manager' } },
  { id: 'sales', label: '' },
];

const rows = () => stage.page.getByRole('listitem');
/**
 * hasText matches part of a text, so within a test no id may be the ending of another.
 */
const row = (id: string) => rows().filter({ hasText: `${id}@x.org` });
/**
 * The text before the first @ is the id, provided the member has no name, since a name would come
 * first in the row.
 */
const listed = async () => (await rows().allInnerTexts()).map(text => text.split('@')[0]);
/**
 * Exact, because a member's chips are named by address and the others by their heading.
 */
const chips = (name: string) => stage.page.getByRole('group', { name, exact: true });
const pressed = (name: string) => chips(name).getByRole('button', { pressed: true }).allTextContents();
/**
 * Gives the first argument of the latest call, or undefined if the callback has not been called.
 */
const lastCall = async (name: string) => (await stage.observed()).callbacks.findLast(call => call[0] === name)?.[1];

/** Each member's address is its id at x.org. */
async function addApp(members: Record<string, Partial<MemberListItem>> = {}) {
  const app = await stage.addApp({ access: { roles } });
  for (const [id, fields] of Object.entries(members)) {
    // The fields come last, so a test can override any default, the userId included.
    app.members.set(id, { id, email: `${id}@x.org`, name: null, userId: id, status: 'active', roles: [], ...fields });
  }
  return app;
}

async function showMembers(members?: Record<string, Partial<MemberListItem>>) {
  const app = await addApp(members);
  await show();
  return app;
}

async function show(): Promise<void> {
  await stage.show('MembersPanel', { appId: stage.app.id, roles });
  // This heading appears once the settings have loaded, so a test can't start on an empty panel.
  await stage.shows('You (author)');
}

test('a partial invitation leaves in the field what was not invited', async () => {
  const app = await showMembers({ old: {} });
  const field = stage.page.getByRole('textbox');
  await stage.button('sales', chips('Roles:')).click();
  await field.fill('Ada <ada@x.org>, OLD@x.org; bo@x.org');
  await field.press('Shift+Enter');
  await field.pressSequentially('no@where');
  // The count of 4 covers ada, OLD, bo and no@where; the name "Ada" has no @ and is not an
  // address.
  await stage.button('Invite 4').click();
  await stage.shows(
    'Invited 2 people. Not invited: OLD@x.org (That email is already a member or invited.); ' +
      "no@where (That doesn't look like an email address.).",
  );
  // The name "Ada" goes together with its address. The two refused entries stay, one a line, and
  // "OLD" keeps its spelling although it was matched to the member "old".
  expect(await field.inputValue()).toBe('OLD@x.org\nno@where');
  expect([await pressed('Roles:'), await pressed('ada@x.org')]).toEqual([['sales'], ['sales']]);

  // "di.x.org" has no @, so it is not sent. It stays in the field as a likely typing error, and
  // because the field is not empty the role stays chosen.
  await field.fill('cy@x.org, di.x.org');
  await stage.page.getByLabel('Email them a sign-in link').uncheck();
  await field.press('Enter');
  await stage.page.getByRole('status').filter({ hasText: 'Invited. Share the app link' }).waitFor();
  expect([await field.inputValue(), await pressed('Roles:')]).toEqual(['di.x.org', ['sales']]);
  expect(stage.sent('POST', '/members').at(-1)).toEqual({ emails: ['cy@x.org'], roles: ['sales'], sendEmail: false });
  // These are old, ada, bo and cy.
  expect(app.members.size).toBe(4);
  await field.fill('ed@x.org');
  await field.press('Enter');
  // This time nothing is left in the field, which also clears the roles.
  await expect.poll(async () => [await field.inputValue(), await pressed('Roles:')]).toEqual(['', []]);

  // Holds the request open, so the typing below falls into the time when the field is read-only.
  const invitation = stage.failLater('/members');
  await field.fill('di@x.org');
  await field.press('Enter');
  await invitation.arrived;
  await field.pressSequentially('next');
  expect(await field.inputValue()).toBe('di@x.org');
  invitation.fail();
});

test('after a change without an answer, the list shows what took place', async () => {
  await showMembers({ bo: {} });
  const field = stage.page.getByRole('textbox');
  const errors = () => stage.page.getByText(GENERIC).count();
  await field.fill('ada@x.org');
  // The service carries out the invitation but its reply is lost, so the panel can learn the
  // outcome only by loading the list again.
  stage.loseReply('/members');
  await field.press('Enter');
  await row('ada').waitFor();
  await expect.poll(() => field.inputValue()).toBe('');
  await expect.poll(errors).toBe(0);
  stage.loseReply('/members/bo');
  await stage.button('sales', row('bo')).click();
  // One load at the start and one after each of the two lost replies.
  await expect.poll(() => stage.sent('GET', '/members').length).toBe(3);
  await expect.poll(() => pressed('bo@x.org')).toEqual(['sales']);
  await expect.poll(errors).toBe(0);

  // The service is still unreachable when the list is loaded again.
  await field.fill('cy@x.org');
  // The handler arranges a second failure before dropping the connection, so the reload that
  // follows the invitation fails as well.
  stage.answerOnce('/members', (call, service) => {
    stage.answerOnce('/members');
    return dropConnection(call, service);
  });
  await field.press('Enter');
  // The button is enabled only when the request is over and the field still holds an address, so
  // this also shows that the text was kept.
  await expect.poll(() => stage.button('Invite').isEnabled()).toBe(true);
  expect(await errors()).toBe(1);

  // The next change starts afresh.
  await stage.button('Manager', row('bo')).click();
  await expect.poll(errors).toBe(0);
});

test("a refused invitation keeps the text and shows its code's message", async () => {
  const app = await showMembers();
  const field = stage.page.getByRole('textbox');
  await field.fill('Ada <ada@x.org>');
  await stage.button('Manager', chips('Roles:')).click();
  // The service forgets the roles while the panel still offers them, so the invitation is refused
  // as a whole and no list of failures comes back.
  stage.service.saveDraft(app, { ...app.spec, access: { roles: [] } }, 'builder');
  await field.press('Enter');
  await stage.shows('That role no longer exists in the app.');
  // Nothing was taken out, not even the name, unlike after a partial invitation.
  expect(await field.inputValue()).toBe('Ada <ada@x.org>');

  // The role is still chosen after the refusal, so this click takes it off and the next request
  // gets past the role check.
  await stage.button('Manager', chips('Roles:')).click();
  // Uses up the day's invitations. This refusal comes back for the single address, hence the
  // different form of the message.
  app.invitedAt.push(...Array(200).fill(Date.now()));
  await field.press('Enter');
  await stage.shows('Not invited: ada@x.org (Too many invites today — try again tomorrow.).');
});

test('approves, declines, enables and removes members', async () => {
  // "off" has no userId, so enabling it must lead to "invited". "new" has a status the panel has
  // no translation for.
  const others = { off: { status: 'disabled', userId: null }, new: { status: 'a newer status' }, gone: {} };
  const app = await addApp({ no: { status: 'requested' }, ...others });
  // Join requests are turned on before the form is posted, so that "yes" is added as someone
  // asking to join.
  app.memberSettings = { ...app.memberSettings, joinRequests: true };
  const body = new URLSearchParams({ email: 'yes@x.org' });
  await fetch(`${stage.service.url}/apps/${encodeURIComponent(app.id)}`, { method: 'POST', body });
  // Shown after the post, so the first load already holds both requests, "no" and "yes".
  await show();
  await row('yes').getByText('Asked to join').waitFor();
  expect(await lastCall('onRequestsChange')).toBe(2);

  await stage.button('Approve', row('yes')).click();
  await stage.shows('Active', row('yes'));
  await stage.button('Decline', row('no')).click();
  await stage.button('Enable', row('off')).click();
  await stage.shows('Invited', row('off'));
  // The second round needs the row to be there still, which proves that "Cancel" removed nothing.
  for (const answer of ['Cancel', 'Remove']) {
    await stage.button('Remove', row('gone')).click();
    await stage
      .button(answer, stage.page.getByRole('alertdialog', { name: 'Remove gone@x.org from this app?' }))
      .click();
  }
  await expect
    .poll(() => [...app.members.values()].map(({ email, status }) => `${email} ${status}`))
    .toEqual(['off@x.org invited', 'new@x.org a newer status', 'yes@x.org active']);
  // The panel asked for "active"; it was the service that stored "invited".
  expect(stage.sent('PATCH', '/members/off')).toEqual([{ status: 'active' }]);
  // The unknown status sorts first, then active, then invited.
  expect([await listed(), await lastCall('onRequestsChange')]).toEqual([['new', 'yes', 'off'], 0]);
  await stage.shows('a newer status', row('new'));
});

test('a failed refusal or removal puts the member back', async () => {
  await showMembers({ asks: { status: 'requested' }, stays: {} });
  const decline = stage.failLater('/members/asks');
  const removal = stage.failLater('/members/stays');
  await stage.button('Decline').click();
  // A request has no remove button, so this name finds just the one in the row of "stays".
  await stage.button('Remove').click();
  await stage.button('Remove', stage.page.getByRole('alertdialog')).click();
  // Both rows are gone before either answer has arrived.
  await stage.shows('No members yet.');
  decline.fail();
  await stage.shows(GENERIC);
  // The first failure brings back its own member and the request count, while the other removal is
  // still pending.
  expect([await listed(), await lastCall('onRequestsChange')]).toEqual([['asks'], 1]);
  removal.fail();
  await expect.poll(listed).toEqual(['asks', 'stays']);
});

test('a failed update undoes only itself, so the panel ends up showing what the service holds', async () => {
  const app = await showMembers({ ada: {}, bo: {} });
  // Sets up the failure before making the change and waits until the request has arrived. The test
  // can then let the held requests fail in an order of its choice.
  const held = async (id: string, change: () => Promise<void>) => {
    const request = stage.failLater(`/members/${id}`, 'unknown_role');
    await change();
    await request.arrived;
    return request;
  };
  const adaStatus = await held('ada', () => stage.button('Disable', row('ada')).click());
  const boRole = await held('bo', () => stage.button('Manager', row('bo')).click());
  // Sent while the status change of the same member is still held, so undoing the status must not
  // take this role away.
  await stage.button('sales', row('ada')).click();
  // This request carries the whole list, so it also grants the role whose own request fails.
  await stage.button('sales', row('bo')).click();

  // The later request has already granted both roles, so undoing the first one must not remove
  // "manager" from the chips.
  boRole.fail();
  await stage.shows('That role no longer exists in the app.');
  adaStatus.fail();
  await stage.shows('Active', row('ada'));
  await expect
    .poll(() => [...app.members.values()].map(member => member.roles))
    .toEqual([['sales'], ['manager', 'sales']]);
  expect([await pressed('ada@x.org'), await pressed('bo@x.org')]).toEqual([['sales'], ['Manager', 'sales']]);
});

test("the owner's roles drop undeclared ids and become null when empty", async () => {
  const app = await addApp();
  // The id is not among the declared roles, so the panel counts it as no role at all.
  app.memberSettings = { ...app.memberSettings, ownerRoles: ['retired'] };
  await show();
  await stage.shows('No role yet');
  const manager = stage.button('Manager', chips('You (author)'));
  // The first save fails, so the chip must go back and the parent must not be told.
  stage.answerOnce('/members/settings');
  await manager.click();
  await stage.shows(GENERIC);
  expect([await pressed('You (author)'), await lastCall('onOwnerRolesChange')]).toEqual([[], undefined]);
  // The first click picks the role and the second unpicks it, which has to arrive as null and not
  // as an empty list.
  for (const expected of [['manager'], null]) {
    await manager.click();
    await expect.poll(() => lastCall('onOwnerRolesChange')).toEqual(expected);
    expect((await stage.workspace()).app.ownerRoles).toEqual(expected);
  }
});

test('a failed setting is undone without touching the others', async () => {
  const app = await showMembers();
  // Hidden until some role may invite; the click on "Manager" below brings it up.
  expect(await chips('Roles they can give').count()).toBe(0);
  const joinRequests = stage.page.getByLabel('Let people request access');
  // Holds the save of the join-request switch while two other settings are saved, so its failure
  // arrives last.
  const request = stage.failLater('/members/settings');
  await joinRequests.check();
  await request.arrived;
  await stage.button('Manager', chips('Who else can invite people')).click();
  await stage.button('sales', chips('Roles they can give')).click();
  request.fail();
  await stage.shows(GENERIC);
  // Only the switch goes back. Restoring the settings as they were before it would have lost both
  // role choices.
  expect([await joinRequests.isChecked(), await pressed('Roles they can give')]).toEqual([false, ['sales']]);
  await expect
    .poll(() => app.memberSettings)
    .toMatchObject({ joinRequests: false, inviterRoles: ['manager'], grantableRoles: ['sales'] });
});

test('a filter or search that is no longer offered stops hiding members', async () => {
  // With "zed" this makes nine members, one more than the threshold for the search field.
  const eight = Object.fromEntries([...'abcdefgh'].map(id => [id, {}]));
  await showMembers({ ...eight, zed: { status: 'requested' } });
  // The blank and the capitals check that the search is trimmed and ignores case.
  await stage.page.getByRole('searchbox').fill(' ZED');
  expect(await listed()).toEqual(['zed']);
  await stage.button('Requested 1').click();
  // Removes both controls at once: eight members are too few for the search field, and no request
  // is left for the chip.
  await stage.button('Decline').click();
  expect(await stage.button('All 8').getAttribute('aria-pressed')).toBe('true');
  // The eight rows show that neither the old search text nor the old status still filters.
  expect([await rows().count(), await stage.page.getByRole('searchbox').count()]).toEqual([8, 0]);
});

test('a failed load says so and hides the settings', async () => {
  const app = await addApp();
  stage.answerOnce('/members');
  // Shown directly, because show() waits for the owner's box, which doesn't appear after a failed
  // load.
  await stage.show('MembersPanel', { appId: app.id, roles });
  await stage.shows("Couldn't load members.");
  expect(await stage.page.getByText('Loading…').count()).toBe(0);
  expect(await stage.page.getByText(/You \(author\)|Let people request access/).count()).toBe(0);
});
