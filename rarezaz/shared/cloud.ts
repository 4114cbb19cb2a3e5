import type { AppTarget } from './installed-app.ts';

/** The host's connection to the service. */
export interface CloudStatus {
  readonly baseUrl: string;
  /** The host has a device token. */
  readonly loggedIn: boolean;
  /** The service requires a newer host; all further calls fail without being sent. */
  readonly upgradeRequired: boolean;
}

export interface CloudUser {
  readonly id: string;
  readonly username: string | null;
  readonly displayName: string | null;
  readonly avatarUrl: string | null;
  readonly email?: string | null | undefined;
  readonly role?: string | undefined;
}

/** One of the user's own apps in the service. */
export interface CloudApp {
  readonly id: string;
  readonly name: string;
  readonly description: string | null;
  readonly target: AppTarget;
  readonly updatedAt: string;
  /** Null until published. */
  readonly publishedVersionId: string | null;
  /** The path of the app's page on the service. */
  readonly landingPath: string;
}

export interface ListedCloudApp extends CloudApp {
  readonly landingUrl: string;
  readonly installed: boolean;
  readonly installedVersionId: string | null;
}

export const MICRO_CREDITS_PER_CREDIT = 1_000_000;

export const MODEL_TIERS = ['basic', 'advanced', 'pro'] as const;
export type ModelTier = (typeof MODEL_TIERS)[number];

/** The tiers that users can choose and that have daily tokens, cheapest first. */
export const TIER_ORDER = ['basic', 'pro'] as const satisfies readonly ModelTier[];

/** What the user's plan and credits still allow of each model tier. */
export interface TierAccess {
  readonly tiers: readonly {
    readonly tier: ModelTier;
    readonly state: 'tokens' | 'credit' | 'locked';
    readonly remainingTokens: number | null;
    readonly capTokens: number | null;
  }[];
  readonly creditBalanceMicro: number;
}

/** The newest published versions that the service offers for the installed apps. */
export interface CheckedUpdates {
  readonly checkedAt: string;
  readonly apps: readonly {
    readonly appId: string;
    readonly latestVersionId: string;
    readonly minHostVersion: string;
    readonly compatible: boolean;
  }[];
}

type HeaderPairs = readonly (readonly [name: string, value: string])[];

/** A page's `fetch` to the service. The host proxies only allow-listed routes. */
export interface CloudProxyRequest {
  readonly method: string;
  /** Starts with "/api/" and includes the query string. */
  readonly path: string;
  readonly headers: HeaderPairs;
  readonly body: Uint8Array | null;
}

export interface CloudProxyResponse {
  readonly status: number;
  readonly statusText: string;
  readonly headers: HeaderPairs;
  readonly body: Uint8Array;
}
