// What the service's app management routes under `/api/apps/<appId>` send and receive. Times are ISO 8601 strings.
import type { AppCategory } from '#platform/dsl/app-categories.ts';
import type { AppMeta } from '#platform/dsl/document/app-meta.ts';
import type { ShellSchemeId } from '#platform/dsl/document/design-ids.ts';
import type { SessionBlock } from '#platform/dsl/document/session.ts';
import type { EnvSpec } from '#platform/dsl/env-spec.ts';

export type AppVisibility = 'public' | 'private';
export type SessionMode = NonNullable<SessionBlock['mode']>;

export interface AppRecord {
  readonly id: string;
  readonly name: string;
  readonly description: string | null;
  readonly category: AppCategory | null;
  readonly iconImageUrl: string | null;
  readonly iconEmoji: string | null;
  readonly slug: string;
  /** The owner has claimed the slug; it can never change again. */
  readonly slugLocked: boolean;
  readonly visibility: AppVisibility;
  /** Others may remix the app. Only for public apps. */
  readonly isOpenSource: boolean;
  readonly published: boolean;
  readonly viewCount: number;
  readonly forkCount: number;
  /** The roles in which the owner uses the app; null until chosen. */
  readonly ownerRoles: readonly string[] | null;
  /** The number of people waiting for approval. */
  readonly memberRequests: number;
}

/** Reply of `GET /workspace`. */
export interface AppWorkspace {
  readonly app: AppRecord;
  readonly currentVersionNumber: number | null;
  readonly publishedVersionNumber: number | null;
  readonly ownerUsername: string | null;
  /** Whether the service lets apps be public. */
  readonly publicSharing: boolean;
  readonly remixEnabled: boolean;
}

/** Body of a `PATCH` that changes the record. */
export type AppFields = Partial<
  Pick<AppRecord, 'name' | 'description' | 'category' | 'slug' | 'iconEmoji' | 'visibility' | 'isOpenSource'>
>;

export const MAX_APP_FIELD_LENGTHS = { name: 80, description: 280, slug: 60 };
export const APP_ICON_TYPES = ['image/png', 'image/jpeg', 'image/webp', 'image/gif'];

/** Body of a `PATCH` that changes the draft spec. */
export interface RuntimeAppearanceChange {
  readonly sessionMode?: SessionMode;
  /** Null for the platform default. */
  readonly shellScheme?: ShellSchemeId | null;
  readonly unlockSessionMode?: true;
}

/** The draft's `session` and `meta.shell` after the change, each absent if the draft has none. */
export interface RuntimeAppearanceReply {
  readonly session?: SessionBlock | undefined;
  readonly shell?: AppMeta['shell'];
  /** Present if the change made a new version. */
  readonly version?: { readonly versionNumber: number };
}

export const DELETE_CONFIRM_KEYWORD = 'DELETE';

export type VersionSource = 'initial' | 'builder' | 'theme' | 'settings' | 'rollback' | 'ulvo' | 'branch';

export interface AppVersion {
  readonly id: string;
  readonly versionNumber: number;
  readonly source: VersionSource;
  readonly createdAt: string;
  /** May contain Markdown. */
  readonly label?: string | null;
}

/** Reply of `GET /versions`. */
export interface VersionPage {
  /** Newest first. */
  readonly versions: readonly AppVersion[];
  /** The `before` parameter for the next older page. */
  readonly nextBefore?: number | string | null;
}

export interface ScheduledRun {
  /** "running", "ok", "skipped_no_credit", or any other for a failure. */
  readonly status: string;
  readonly startedAt: string;
  readonly durationMs?: number | null;
  readonly error?: string | null;
}

export interface ScheduledTask {
  readonly id: string;
  readonly description: string;
  readonly enabled: boolean;
  readonly cadenceKind: string;
  /** Minute of the day; for an hourly task, modulo 60 the minute of the hour. */
  readonly atMinuteUtc: number;
  /** For a task that runs several times a day. */
  readonly atMinutesUtc?: readonly number[] | null;
  readonly nextRunAt: string | null;
  readonly lastStatus: string | null;
  readonly consecutiveFailures: number;
  /** Newest first. */
  readonly runs: readonly ScheduledRun[];
}

/** Reply of `GET /schedules`. */
export interface SchedulesReply {
  readonly tasks: readonly ScheduledTask[];
  /** Enabled tasks, and the plan's limit (null for none). */
  readonly quota: { readonly used: number; readonly cap: number | null };
}

/** Reply of `POST /schedules`, sent once the run has ended. */
export interface RunNowReply {
  readonly started: boolean;
  /** Why the run did not start. */
  readonly reason?: 'busy' | 'not_found';
  readonly status?: ScheduledRun['status'];
}

/** Reply of `GET /env-spec`. */
export interface EnvDescription extends EnvSpec {
  readonly envSpecId: string;
  readonly updatedAt: string;
}

/** Reply of `GET /env-spec/build-status`. */
export interface EnvBuildStatus {
  readonly state: 'idle' | 'building' | 'ready' | 'failed';
  readonly driver: string;
  readonly error?: string;
  readonly logs?: string;
}

export const SHARE_TTL_CHOICES = ['14d', '30d', 'permanent'] as const;
export type ShareTtl = (typeof SHARE_TTL_CHOICES)[number];

export interface ShareLink {
  readonly id: string;
  /** Only in the reply that creates the link: the service stores just a hash of the token. */
  readonly url?: string;
  readonly expiresAt?: string | null;
  readonly createdAt: string;
}

export const MEMBER_STATUS_ORDER = ['requested', 'active', 'invited', 'disabled'] as const;
export type MemberStatus = (typeof MEMBER_STATUS_ORDER)[number];

export interface MemberListItem {
  readonly id: string;
  readonly email: string;
  readonly name: string | null;
  /** Null until the person has signed in and joined. */
  readonly userId: string | null;
  /** A `MemberStatus`, or one that only newer hosts know. */
  readonly status: string;
  readonly roles: readonly string[];
  readonly createdAt?: string | null;
  readonly joinedAt?: string | null;
  readonly lastSeenAt?: string | null;
}

export interface MemberSettings {
  /** Signed-in people who open a private app's link may ask to join. */
  readonly joinRequests: boolean;
  /** Holders of these roles may invite people. */
  readonly inviterRoles: readonly string[];
  /** The roles that such inviters may give. */
  readonly grantableRoles: readonly string[];
  readonly ownerRoles: readonly string[] | null;
}

/** Reply of `GET /members`. */
export interface MembersReply {
  readonly members: readonly MemberListItem[];
  readonly settings?: MemberSettings;
  readonly visibility: AppVisibility;
}

export const MAX_INVITE_EMAILS = 50;

export const INVITE_ERROR_CODES = [
  'invalid_email',
  'member_exists',
  'member_limit',
  'invite_rate_limited',
  'unknown_role',
] as const;

/** Body of `POST /members`, which answers with one `InviteResult` per address. */
export interface Invitation {
  readonly emails: readonly string[];
  readonly roles: readonly string[];
  readonly sendEmail: boolean;
}

export type InviteResult =
  | { readonly ok: true; readonly member: MemberListItem; readonly emailSent: boolean }
  | { readonly ok: false; readonly email: string; readonly code: string };
