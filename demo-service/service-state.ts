import { createHash, type KeyObject, randomBytes, randomUUID } from 'node:crypto';
import { PLANS, type Plan } from '#modules/billing/plans.ts';
import { DEVICE_TOKEN_PREFIX } from '#modules/rarezaz/device-tokens.ts';
import type { AppSpec } from '#platform/dsl/document/app-spec.ts';
import type { AiStreamRequest, InvokeOutcome } from '#platform/runtime/transport/transport.ts';
import type { DeviceAgentInvoke } from '#rarezaz/main/cloud/stream-endpoints.ts';
import type { AppVersion, VersionSource } from '#rarezaz/shared/app-console.ts';
import type { CloudUser } from '#rarezaz/shared/cloud.ts';
import type { BuilderInvokeRequest } from '#rarezaz/shared/stream-relay.ts';
import { BuilderTranscript } from './builder-transcript.ts';
import { type ConsoleState, createConsoleState } from './console-state.ts';
import { PackageSigner } from './package-signer.ts';
import { Turn, type TurnEvents } from './turn.ts';

/** The parts of an app document that the service reads. It is stored as written, without the schema's defaults. */
export type ServiceSpec = Readonly<Pick<AppSpec, 'meta'> & Partial<Pick<AppSpec, 'session' | 'access' | 'schedules'>>>;

export interface ServiceVersion extends AppVersion {
  readonly spec: ServiceSpec;
}

export interface ServiceFile {
  readonly bytes: Uint8Array<ArrayBuffer>;
  readonly mimeType: string;
}

export interface ServiceApp extends ConsoleState {
  readonly id: string;
  ownerId: string;
  /** The current draft. */
  spec: ServiceSpec;
  /** Every saved draft, newest first. */
  readonly versions: ServiceVersion[];
  /** `versionId` is what hosts compare: a hash of the content, not the id in `versions`. */
  published: { readonly versionId: string; readonly versionNumber: number; readonly spec: ServiceSpec } | undefined;
  isRevoked: boolean;
  updatedAt: string;
  readonly assets: Map<string, ServiceFile>;
  readonly collections: Record<string, Record<string, unknown>[]>;
  /** Newest first. */
  readonly builderSessions: { readonly id: string; name: string | null }[];
}

/** Scripted answers in place of a model, for development and tests. */
export interface Scripts {
  /** The platform operations that run in the service, by name. */
  readonly operations: Record<
    string,
    (params: Record<string, unknown>, appId: string, service: ServiceState) => unknown
  >;
  ai(request: AiStreamRequest, service: ServiceState): TurnEvents;
  agent(request: DeviceAgentInvoke, service: ServiceState): TurnEvents;
  builder(request: BuilderInvokeRequest, service: ServiceState): TurnEvents;
  sessionName(contextText: string): string | null;
}

export interface ServiceOptions {
  /** Without them, everything that needs AI is refused. */
  readonly scripts?: Scripts | undefined;
  /** The Ed25519 private key that signs packages. Defaults to a new one. */
  readonly signingKey?: KeyObject | undefined;
}

/** The service's data, all in memory. */
export class ServiceState {
  readonly scripts: Scripts | undefined;
  readonly signer: PackageSigner;
  readonly users = new Map<string, CloudUser>();
  readonly apps = new Map<string, ServiceApp>();
  readonly turns = new Map<string, Turn>();
  /** Agent turn outcomes by session id. */
  readonly outcomes = new Map<string, InvokeOutcome[]>();
  /** Agent chats by session id and agent name. */
  readonly transcripts = new Map<string, Record<string, unknown[]>>();
  /** Files generated for apps, by file id. */
  readonly files = new Map<string, ServiceFile>();
  /** The user who owns new apps and tokens by default, and whom the sign-in page signs in. */
  readonly account = this.addUser('demo', 'Demo account');
  /** The plan of every account. */
  plan: Plan = PLANS.free;
  /** Whether apps may be made public. */
  publicSharing = true;
  remixEnabled = true;

  readonly #builderTranscripts = new Map<string, BuilderTranscript>();
  readonly #userIdsByToken = new Map<string, string>();

  constructor({ scripts, signingKey }: ServiceOptions) {
    this.scripts = scripts;
    this.signer = new PackageSigner(signingKey);
  }

  addUser(username: string, displayName = username): CloudUser {
    const id = `user-${username}`;
    const user = { id, username, displayName, avatarUrl: null, email: `${username}@example.org`, role: 'user' };
    this.users.set(id, user);
    return user;
  }

  issueToken(user: CloudUser = this.account): string {
    const token = `${DEVICE_TOKEN_PREFIX}${randomBytes(32).toString('hex')}`;
    this.#userIdsByToken.set(token, user.id);
    return token;
  }

  revokeToken(token: string): void {
    this.#userIdsByToken.delete(token);
  }

  userOf(token: string): CloudUser | undefined {
    return this.users.get(this.#userIdsByToken.get(token) ?? '');
  }

  /** Replaces an app with the same id. */
  addApp(
    document: object,
    { owner = this.account, isPublished = false, assets = new Map<string, ServiceFile>() } = {},
  ): ServiceApp {
    const spec = document as ServiceSpec;
    const app: ServiceApp = {
      id: spec.meta.id,
      ownerId: owner.id,
      spec,
      versions: [],
      published: undefined,
      isRevoked: false,
      updatedAt: new Date().toISOString(),
      assets,
      collections: {},
      builderSessions: [{ id: randomUUID(), name: null }],
      ...createConsoleState(),
    };
    this.apps.set(app.id, app);
    this.saveDraft(app, spec, 'initial');
    if (isPublished) this.publish(app.id);
    return app;
  }

  /** Replaces the app's draft and records it as a new version. */
  saveDraft(app: ServiceApp, document: object, source: VersionSource, label: string | null = null): ServiceVersion {
    app.spec = document as ServiceSpec;
    app.updatedAt = new Date().toISOString();
    const versionNumber = app.versions.length + 1;
    const version = { id: randomUUID(), versionNumber, source, label, createdAt: app.updatedAt, spec: app.spec };
    app.versions.unshift(version);
    return version;
  }

  /** Publishes the app's current draft. */
  publish(appId: string, versionId?: string): void {
    const app = this.apps.get(appId);
    if (!app) return;
    app.published = { versionId: versionId ?? draftVersionId(app), versionNumber: app.versions.length, spec: app.spec };
  }

  builderTranscript(appId: string, sessionId: string): BuilderTranscript {
    return this.#builderTranscripts.getOrInsertComputed(
      builderTurnKey(appId, sessionId),
      () => new BuilderTranscript(),
    );
  }

  /** Replaces an earlier turn with the same key. */
  startTurn(key: string, events: TurnEvents): Turn {
    const turn = new Turn(events);
    this.turns.set(key, turn);
    return turn;
  }
}

export const builderTurnKey = (appId: string, sessionId: string): string => `builder ${appId} ${sessionId}`;

/** A hash of the draft and its assets, so that an unchanged app keeps its version across restarts. */
export function draftVersionId({ spec, assets }: Pick<ServiceApp, 'spec' | 'assets'>): string {
  const hash = createHash('sha256').update(JSON.stringify(spec));
  for (const [name, { bytes }] of assets) hash.update(`\0${name}\0${bytes.byteLength}\0`).update(bytes);
  return hash.digest('hex').slice(0, 16);
}
