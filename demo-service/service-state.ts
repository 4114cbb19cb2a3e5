import { createHash, type KeyObject, randomBytes, randomUUID } from 'node:crypto';
import type { AppMeta } from '#platform/dsl/document/app-meta.ts';
import type { AiStreamRequest, InvokeOutcome } from '#platform/runtime/transport/transport.ts';
import type { DeviceAgentInvoke } from '#rarezaz/main/cloud/stream-endpoints.ts';
import type { CloudUser } from '#rarezaz/shared/cloud.ts';
import type { BuilderInvokeRequest } from '#rarezaz/shared/stream-relay.ts';
import { PackageSigner } from './package-signer.ts';
import { Turn, type TurnEvents } from './turn.ts';

/** An app document. The service reads only its `meta`. */
export interface ServiceSpec {
  readonly meta: AppMeta;
}

export interface ServiceFile {
  readonly bytes: Uint8Array<ArrayBuffer>;
  readonly mimeType: string;
}

export interface ServiceApp {
  readonly id: string;
  ownerId: string;
  /** The current draft. */
  spec: ServiceSpec;
  published: { readonly versionId: string; readonly spec: ServiceSpec } | undefined;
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
    const token = `kv_${randomBytes(32).toString('hex')}`;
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
      published: undefined,
      isRevoked: false,
      updatedAt: new Date().toISOString(),
      assets,
      collections: {},
      builderSessions: [{ id: randomUUID(), name: null }],
    };
    this.apps.set(app.id, app);
    if (isPublished) this.publish(app.id);
    return app;
  }

  /** Publishes the app's current draft. */
  publish(appId: string, versionId?: string): void {
    const app = this.apps.get(appId);
    if (app) app.published = { versionId: versionId ?? draftVersionId(app), spec: app.spec };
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
export function draftVersionId({ spec, assets }: ServiceApp): string {
  const hash = createHash('sha256').update(JSON.stringify(spec));
  for (const [name, { bytes }] of assets) hash.update(`\0${name}\0${bytes.byteLength}\0`).update(bytes);
  return hash.digest('hex').slice(0, 16);
}
