import type { MissingRequirement } from '#platform/dsl/compatibility/compatibility.ts';
import type { SessionState } from '#platform/runtime/transport/transport.ts';
import type { ModelTier } from './cloud.ts';
import type { AppAbility, AppTarget, AppViewer, InstalledApp } from './installed-app.ts';

/** Everything the Builder screen needs to open an app. */
export interface OpenedBuilder {
  readonly app: InstalledApp;
  readonly withheld: readonly AppAbility[];
  /** The draft as the service sent it, which this host may be unable to install. */
  readonly spec: unknown;
  readonly target: AppTarget;
  /** The app's page on the service. */
  readonly landingUrl: string;
  readonly builderSession: BuilderSession;
  readonly modelTier: ModelTier | null;
  readonly liveTurnActive: boolean;
  /** The chat history as the service sent it, unvalidated. */
  readonly initialMessages: readonly unknown[];
  /** Why the history couldn't be read. */
  readonly historyFailure?: string | undefined;
  readonly initialTokenStats: TokenStats;
  readonly viewer: AppViewer;
  readonly previewSessionId: string;
  readonly previewInitialState: SessionState;
}

/** A chat with the Builder. Services may add fields. */
export interface BuilderSession {
  readonly id: string;
  readonly name?: string | null | undefined;
}

/** Tokens that a Builder session has used. */
export interface TokenStats {
  readonly input: number;
  readonly output: number;
  readonly cacheRead: number;
  readonly cacheCreate: number;
  readonly turns: number;
}

export const EMPTY_TOKEN_STATS: TokenStats = { input: 0, output: 0, cacheRead: 0, cacheCreate: 0, turns: 0 };

export interface BuilderTurnState {
  readonly live: boolean;
  readonly messages: readonly unknown[];
}

export interface PreviewSpecResult {
  readonly compatible: boolean;
  readonly missing: readonly MissingRequirement[];
  /** Empty if the install was refused without naming a version. */
  readonly minHostVersion: string;
  readonly withheld: readonly AppAbility[];
}
