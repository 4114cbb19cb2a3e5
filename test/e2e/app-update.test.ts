/*
 * Updates an app while one of its windows is open, and checks what an existing session keeps and
 * what a new one gets. Both versions come from the same builder and share one app id, so opening
 * the second replaces the first. They differ in their title, which tells which version a window
 * shows, and in the greeting that the second sets when a session is created. The steps build on
 * each other, as the entry and the note from the first version are looked for after the update.
 */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, test } from 'vitest';
import { CloudService } from '#test/fakes/cloud-service.ts';
import { appSpec } from '#test/support/data/platform-data.ts';
import { RunningHost } from '../support/host/running-host.ts';

let service: CloudService;
let host: RunningHost;
beforeAll(async () => {
  service = await CloudService.start();
  host = new RunningHost({ KIVO_CLOUD_URL: service.url });
  await host.start();
  await host.signIn(service.issueToken());
});
afterAll(async () => {
  await host.remove();
  await service.close();
});

/**
 * A template that the app fills in when a session is created, here with "Demo account" as the
 * viewer's name.
 */
const GREETING = 'Welcome, {{ runtime.viewer.name }}';

/** A diary that lists the entries of its viewer. */
const diary = (session: object, title: string) =>
  appSpec({
    meta: { id: 'diary', name: 'Diary', target: 'rarezaz' },
    session,
    data: {
      collections: { entries: { schema: { text: 'string' }, seed: [{ text: 'A sample' }] } },
      queries: {
        mine: {
          operation: 'platform.db.query',
          params: { collection: 'entries', where: { _createdBy: '{{ runtime.viewer.id }}' } },
        },
      },
    },
    pages: {
      main: {
        type: 'Page',
        children: [
          { type: 'Text', content: title },
          { type: 'Text', content: 'Note: {{ state.note }}' },
          { type: 'TextInput', label: 'Entry', bindTo: 'note' },
          {
            type: 'Button',
            label: 'Add',
            onClick: [
              {
                type: 'operation.call',
                operation: 'platform.db.insert',
                params: { collection: 'entries', rows: [{ text: '{{ state.note }}' }] },
              },
            ],
          },
          { type: 'Text', content: 'Own entries: {{ query.mine.count }}' },
        ],
      },
    },
  });

/**
 * Needs the exact text, so "Own entries: 1" isn't satisfied by "Own entries: 10". It throws if the
 * text doesn't appear in time.
 */
const text = (app: Page, content: string) => app.getByText(content, { exact: true }).waitFor();

test('an update greets the user in new sessions, and leaves open ones and their rows alone', async () => {
  const app = await host.openApp(diary({}, 'Version 1'));
  // The field is bound to the note in the session's state, so the same text serves as the new
  // entry and as the mark of this session.
  await app.getByLabel('Entry').fill('My day');
  await app.getByRole('button', { name: 'Add' }).click();
  // The seeded sample isn't counted, because the query asks for rows that the viewer created.
  await text(app, 'Own entries: 1');

  const onCreate = [{ type: 'state.set', target: 'note', value: GREETING }];
  // The returned page isn't used, because the test goes on watching the window that was open
  // before the update.
  await host.openApp(diary({ onCreate }, 'Version 2'));
  // The open window keeps the old version until it is reloaded.
  await text(app, 'Version 1');
  await app.reload();
  await text(app, 'Version 2');
  // The reload brought the new pages but kept the session. Had the greeting run for it, the note
  // would have been overwritten.
  await text(app, 'Note: My day');
  await text(app, 'Own entries: 1');
  await app.getByTitle('Sessions').click();
  await app.getByRole('menuitem', { name: 'New session' }).click();
  await text(app, 'Note: Welcome, Demo account');
  // Entries belong to the app and not to a session, so the new session counts the same one.
  await text(app, 'Own entries: 1');
});
