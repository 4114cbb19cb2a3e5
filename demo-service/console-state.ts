// What the service keeps about an app for the Builder's panels.
import type {
  AppRecord,
  MemberListItem,
  MemberSettings,
  ScheduledRun,
  ShareLink,
} from '#rarezaz/shared/app-console.ts';

export interface ConsoleState {
  /** What the owner has set. Whatever is missing has a default or comes from the document. */
  profile: Partial<AppRecord>;
  /** By member id. */
  readonly members: Map<string, MemberListItem>;
  memberSettings: MemberSettings;
  /** When each invitation was made, for the daily limit. */
  readonly invitedAt: number[];
  /** By link id, oldest first. */
  readonly shareLinks: Map<string, StoredShareLink>;
  /** By schedule id. The document declares the tasks; this is their run state. */
  readonly tasks: Map<string, TaskState>;
}

export interface StoredShareLink extends Omit<ShareLink, 'url'> {
  readonly tokenHash: string;
}

export interface TaskState {
  /** Set while the task is enabled. */
  next: { readonly at: Date; readonly timer: NodeJS.Timeout } | undefined;
  consecutiveFailures: number;
  /** Newest first. */
  runs: ScheduledRun[];
}

export const createConsoleState = (): ConsoleState => ({
  profile: {},
  members: new Map(),
  memberSettings: { joinRequests: false, inviterRoles: [], grantableRoles: [], ownerRoles: null },
  invitedAt: [],
  shareLinks: new Map(),
  tasks: new Map(),
});
