// The launchpad's list as plain data: its rows, its filters, and what each row shows and offers.
import type { ListedCloudApp } from '#rarezaz/shared/cloud.ts';
import type { AppTarget, InstalledApp } from '#rarezaz/shared/installed-app.ts';

/** An app that is installed, in the user's account, or both. */
export interface LauncherRow {
  readonly id: string;
  readonly name: string;
  readonly description: string | null;
  readonly target: AppTarget;
  readonly cloud: ListedCloudApp | null;
  readonly installed: InstalledApp | null;
  readonly updatedAt: string;
  readonly running: boolean;
}

/** Selects the wording of the launcher-shortcut texts. */
export type PlatformKey = 'darwin' | 'win32' | 'linux';

export const toPlatformKey = (platform: string): PlatformKey =>
  platform === 'darwin' || platform === 'win32' ? platform : 'linux';

export const newestFirst = (a: { readonly updatedAt: string }, b: { readonly updatedAt: string }): number =>
  Number(b.updatedAt > a.updatedAt) - Number(b.updatedAt < a.updatedAt);

/** An app in both lists gets the cloud's name and description, the installed target, and the later `updatedAt`. */
export function mergeLauncherRows(
  installedApps: readonly InstalledApp[],
  cloudApps: readonly ListedCloudApp[],
  runningIds: ReadonlySet<string>,
  untitled: string,
): LauncherRow[] {
  const toRow = ({ id, name, description, target, updatedAt }: InstalledApp | ListedCloudApp): LauncherRow => {
    const running = runningIds.has(id);
    return { id, name: name || untitled, description, target, cloud: null, installed: null, updatedAt, running };
  };
  const rows = new Map<string, LauncherRow>(cloudApps.map(cloud => [cloud.id, { ...toRow(cloud), cloud }]));
  for (const installed of installedApps) {
    const row = rows.get(installed.id) ?? toRow(installed);
    const { updatedAt } = newestFirst(installed, row) < 0 ? installed : row;
    rows.set(installed.id, { ...row, installed, target: installed.target, updatedAt });
  }
  return [...rows.values()].sort(newestFirst);
}

/** Keeps the order of the rows already shown, so that after "Install", the pointer is on "Run". New rows come first. */
export function keepOrder(rows: readonly LauncherRow[], shown: readonly LauncherRow[]): readonly LauncherRow[] {
  const places = new Map(shown.map(({ id }, index) => [id, index]));
  const placeOf = ({ id }: LauncherRow) => places.get(id) ?? -1;
  return rows.toSorted((a, b) => placeOf(a) - placeOf(b));
}

export const isDesktop = ({ target }: LauncherRow): boolean => target === 'rarezaz';

/** In sidebar order. */
export const FILTERS = {
  all: () => true,
  rarezaz: isDesktop,
  web: row => !isDesktop(row),
  running: ({ running }) => running,
  updates: ({ installed }) => Boolean(installed?.updateAvailable),
} satisfies Record<string, (row: LauncherRow) => boolean>;

export type LauncherFilter = keyof typeof FILTERS;

export const isRunnable = (row: LauncherRow): boolean =>
  isDesktop(row) && row.installed?.compatible === true && !row.installed.revoked;

export const canBuild = ({ cloud, installed }: LauncherRow, loggedIn: boolean): boolean =>
  loggedIn && (cloud !== null || installed?.provenance === 'own');

export const webAddress = ({ id, cloud }: LauncherRow, cloudBaseUrl: string): string =>
  cloud?.landingUrl ?? `${cloudBaseUrl}/apps/${encodeURIComponent(id)}`;

/** Only the user's own unpublished app installs as a draft: the service serves drafts to nobody but their owner. */
export const versionToInstall = ({ cloud }: LauncherRow): 'draft' | 'latest' =>
  cloud && !cloud.publishedVersionId ? 'draft' : 'latest';

// The following functions return keys of `rarezaz.launcher`. The first matching rule wins.

/** `version` is the host version that the app or its update needs. */
export function rowStatus(row: LauncherRow) {
  const { installed } = row;
  if (installed?.revoked) return { key: 'revokedHint' } as const;
  if (row.running) return { key: 'status.running' } as const;
  if (!installed) return { key: 'status.cloudOnly' } as const;
  if (!installed.compatible) return { key: 'needsHost', version: installed.minHostVersion } as const;
  const update = installed.updateAvailable;
  if (update?.compatible) return { key: 'status.updateAvailable' } as const;
  if (update) return { key: 'updateNeedsHost', version: update.minHostVersion } as const;
  return { key: isDesktop(row) ? 'status.installed' : 'status.webInBrowser' } as const;
}

export function mainAction(row: LauncherRow) {
  const { installed, cloud } = row;
  if (isRunnable(row)) return row.running ? 'actions.switchToWindow' : 'actions.run';
  if (installed) return isDesktop(row) || installed.revoked ? null : 'actions.openInBrowser';
  if (cloud) return isDesktop(row) ? 'install' : 'openWeb';
  return null;
}

export function versionDetail({ installed, cloud }: LauncherRow) {
  if (!installed) return 'details.notInstalled';
  if (installed.revoked) return 'revoked';
  if (installed.versionId === null) return 'details.versionDraft';
  if (installed.updateAvailable) return 'details.versionUpdate';
  return cloud?.publishedVersionId === installed.versionId ? 'details.versionInSync' : 'status.installed';
}
