/*
 * Checks the launcher's row functions without rendering anything. The first test merges an
 * installed and a cloud list and looks at names, dates and order. The tables then send small cases
 * through `rowOf`, which builds a single merged row, so `rowStatus`, `mainAction`, `versionDetail`
 * and `versionToInstall` are tested on rows that `mergeLauncherRows` really makes.
 */
import { expect, test } from 'vitest';
import type { ListedCloudApp } from '#rarezaz/shared/cloud.ts';
import type { InstalledApp } from '#rarezaz/shared/installed-app.ts';
import { cloudApp, installedApp } from '#test/support/data/listed-apps.ts';
import {
  type LauncherRow,
  mainAction,
  mergeLauncherRows,
  rowStatus,
  versionDetail,
  versionToInstall,
} from './launcher-rows.ts';

test('an app in both lists is one row with the cloud’s name, the installed target and the later date', () => {
  // The dates differ so that both sides win once: 'both' keeps 3 from the installed app over 1,
  // and 'stale' takes 4 from the cloud over 1. With 2 for 'local', the order is 4, 3, 2.
  const rows = mergeLauncherRows(
    [
      installedApp('both', { name: 'Old', target: 'web', updatedAt: '3' }),
      installedApp('stale', { updatedAt: '1' }),
      installedApp('local', { name: '', updatedAt: '2' }),
    ],
    [cloudApp('both', { name: 'New', updatedAt: '1' }), cloudApp('stale', { updatedAt: '4' })],
    new Set(['local']),
    'Untitled',
  );
  expect(rows).toMatchObject([
    { id: 'stale', updatedAt: '4' },
    { id: 'both', name: 'New', target: 'web', updatedAt: '3', running: false },
    { id: 'local', name: 'Untitled', cloud: null, running: true },
  ]);
});

interface Case {
  readonly installed?: Partial<InstalledApp>;
  readonly cloud?: Partial<ListedCloudApp>;
  readonly running?: true;
}

/**
 * Both lists use the id 'a', so they merge into one row. A case needs `installed` or `cloud`, or
 * there is no row and the cast hides an undefined. `new Set(undefined)` is an empty set.
 */
const rowOf = ({ installed, cloud, running }: Case) =>
  mergeLauncherRows(
    installed ? [installedApp('a', installed)] : [],
    cloud ? [cloudApp('a', cloud)] : [],
    new Set(running && ['a']),
    '',
  )[0] as LauncherRow;
const update = (compatible: boolean) => ({ updateAvailable: { versionId: 'v2', compatible, minHostVersion: '9.0.0' } });

test.each<[Case, status: string, action: string | null, version: string]>([
  [{ cloud: {} }, 'status.cloudOnly', 'install', 'details.notInstalled'],
  [{ cloud: { target: 'web' } }, 'status.cloudOnly', 'openWeb', 'details.notInstalled'],
  [{ installed: {} }, 'status.installed', 'actions.run', 'status.installed'],
  [{ installed: {}, cloud: {}, running: true }, 'status.running', 'actions.switchToWindow', 'details.versionInSync'],
  [{ installed: { target: 'web' } }, 'status.webInBrowser', 'actions.openInBrowser', 'status.installed'],
  [{ installed: { target: 'web', revoked: true }, cloud: {} }, 'revokedHint', null, 'revoked'],
  [{ installed: { revoked: true, ...update(true) }, running: true }, 'revokedHint', null, 'revoked'],
  [{ installed: { compatible: false }, running: true }, 'status.running', null, 'status.installed'],
  [{ installed: { compatible: false, ...update(true) }, cloud: {} }, 'needsHost 1.0.0', null, 'details.versionUpdate'],
  [
    { installed: { versionId: null, ...update(true) } },
    'status.updateAvailable',
    'actions.run',
    'details.versionDraft',
  ],
  [{ installed: update(false) }, 'updateNeedsHost 9.0.0', 'actions.run', 'details.versionUpdate'],
])('%j shows %s, offers %s and has the version %s', (app, ...expected) => {
  // Joining the values puts a needed host version after its key, as in 'updateNeedsHost 9.0.0'; a
  // status without a version is just its key.
  const row = rowOf(app);
  expect([Object.values(rowStatus(row)).join(' '), mainAction(row), versionDetail(row)]).toEqual(expected);
});

// Only a cloud entry without a published version gives 'draft'. The last case has no cloud entry
// at all and still gives 'latest'.
test.each<[Case, string]>([
  [{ cloud: {} }, 'latest'],
  [{ cloud: { publishedVersionId: null } }, 'draft'],
  [{ installed: update(true) }, 'latest'],
])('%j installs %s', (app, version) => expect(versionToInstall(rowOf(app))).toBe(version));
