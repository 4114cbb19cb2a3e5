// Loads an app with the document that a viewer may see: the owner's draft or the published version.
import { eq, sql } from 'drizzle-orm';
import { db, preparedOnce } from '#infra/db/db.ts';
import { apps, appVersions } from '#infra/db/schema.ts';
import type { AppSpec } from '#platform/dsl/document/app-spec.ts';
import type { Viewer } from '../auth/viewer.ts';
import type { AccessCaller } from './members/access-resolution.ts';
import { isActiveAppMember } from './members/members.ts';
import { getSession } from './sessions/session-store.ts';
import { isValidShareForApp } from './share-links.ts';
import { readStoredSpec } from './stored-spec.ts';

export interface LoadedApp {
  readonly id: string;
  /** The tenant that owns the app's data. */
  readonly ownerId: string;
  readonly slug: string;
  readonly name: string;
  readonly description: string | null;
  readonly visibility: 'private' | 'public';
  readonly creatorPaysCredits: boolean;
  readonly isOpenSource: boolean;
  readonly category: string | null;
  readonly hasPerUserData: boolean;
  readonly spec: AppSpec;
  readonly updatedAt: Date;
  readonly forkedFromAppId: string | null;
  readonly forkedFromVersionId: string | null;
  readonly forkCount: number;
}

export interface LoadedAppForViewer extends LoadedApp {
  readonly published: boolean;
  /** The version that `spec` comes from; null for the draft, which uses the app's current assets. */
  readonly specVersionId: string | null;
}

const rowColumns = {
  id: apps.id,
  ownerId: apps.ownerId,
  slug: apps.slug,
  name: apps.name,
  description: apps.description,
  visibility: apps.visibility,
  creatorPaysCredits: apps.creatorPaysCredits,
  isOpenSource: apps.isOpenSource,
  category: apps.category,
  hasPerUserData: apps.hasPerUserData,
  updatedAt: apps.updatedAt,
  forkedFromAppId: apps.forkedFromAppId,
  forkedFromVersionId: apps.forkedFromVersionId,
  forkCount: apps.forkCount,
  publishedVersionId: apps.publishedVersionId,
  // Selected as text and parsed only when used, so that a broken draft can't take a published app down.
  draft: sql<string>`${apps.spec}`,
};

/** Every operation call loads its app. */
const appStatement = preparedOnce(handle =>
  handle
    .select(rowColumns)
    .from(apps)
    .where(eq(apps.id, sql.placeholder('appId')))
    .prepare(),
);
type AppRow = NonNullable<Awaited<ReturnType<ReturnType<typeof appStatement>['get']>>>;

const findApp = async (appId: string): Promise<AppRow | undefined> => appStatement().get({ appId });

async function findOwned(ownerId: string, appId: string): Promise<AppRow | undefined> {
  const row = await findApp(appId);
  return row?.ownerId === ownerId ? row : undefined;
}

function toLoaded(
  { draft, publishedVersionId: _, hasPerUserData, ...facts }: AppRow,
  spec = readStoredSpec(draft),
): LoadedApp {
  return { ...facts, hasPerUserData: hasPerUserData === true, spec };
}

/** Loads an owner's app with its draft, without an access check. */
export async function loadAppById(ownerId: string, appId: string): Promise<LoadedApp | null> {
  const row = await findOwned(ownerId, appId);
  return row ? toLoaded(row) : null;
}

/** The app as a viewer may see it, or null. `draft` asks for the working draft, which only its owner gets. */
export async function loadAppForViewer(
  viewer: Viewer | null | undefined,
  appId: string,
  { draft = false, shareToken }: { draft?: boolean; shareToken?: string | null } = {},
): Promise<LoadedAppForViewer | null> {
  const row = await findApp(appId);
  if (!row) return null;
  const user = viewer?.kind === 'user' ? viewer.user : undefined;
  const ownerLike = user?.role === 'admin' || user?.id === row.ownerId;
  const mayOpen =
    row.visibility === 'public' ||
    ownerLike ||
    (await isValidShareForApp(appId, shareToken)) ||
    (user !== undefined && (await isActiveAppMember(appId, user.id)));
  if (!mayOpen) return null;
  if (draft && ownerLike) return { ...toLoaded(row), published: row.publishedVersionId !== null, specVersionId: null };
  const published = await readVersionSpec(row.publishedVersionId);
  if (published) return { ...toLoaded(row, published), published: true, specVersionId: row.publishedVersionId };
  return ownerLike ? { ...toLoaded(row), published: false, specVersionId: null } : null;
}

async function readVersionSpec(versionId: string | null): Promise<AppSpec | null> {
  if (versionId === null) return null;
  const spec = sql<string>`${appVersions.spec}`;
  const version = await db.select({ spec }).from(appVersions).where(eq(appVersions.id, versionId)).get();
  return version ? readStoredSpec(version.spec) : null;
}

export async function loadPublishedSpec(ownerId: string, appId: string): Promise<AppSpec | null> {
  return readVersionSpec((await findOwned(ownerId, appId))?.publishedVersionId ?? null);
}

/** On whose behalf an app runs. */
export interface AppCaller {
  /** Must be one that the viewer may use. */
  readonly sessionId?: string | undefined;
  readonly viewer?: AccessCaller['viewer'];
  readonly scheduled?: boolean | undefined;
}

/** The document that a call runs: the draft for the app's author and its schedules, otherwise the published version. */
export async function loadEffectiveSpec(
  ownerId: string,
  appId: string,
  caller: AppCaller = {},
): Promise<AppSpec | null> {
  const row = await findOwned(ownerId, appId);
  if (!row) return null;
  const published =
    row.publishedVersionId !== null &&
    !(await runsDraft(row, caller)) &&
    (await readVersionSpec(row.publishedVersionId));
  return published || readStoredSpec(row.draft);
}

async function runsDraft({ id, ownerId }: AppRow, { sessionId, viewer, scheduled }: AppCaller): Promise<boolean> {
  if (scheduled) return true;
  const session = sessionId === undefined ? null : await getSession(ownerId, id, sessionId);
  // Only the author has sessions of the other kinds, and anyone with a desktop host those of its kind.
  if (session && session.kind !== 'device') return session.kind !== 'runtime';
  const userId = session ? session.userId : viewer?.kind === 'user' && viewer.id;
  return userId === ownerId;
}
