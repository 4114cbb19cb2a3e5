/*
 * Keeps the service's users, apps, tokens and turns in memory and offers the operations on them. A
 * token leads to a user id and from there to the user, while an app carries its draft and, once
 * published, a fixed version beside it. Events from a script become a turn in a map, and responses
 * follow that turn by its key. The script fields can be reassigned to make the service answer
 * differently.
 */
import { randomBytes, randomUUID } from 'node:crypto';
import { Readable } from 'node:stream';
import type { AgentInvokeRequest, AiStreamRequest, InvokeOutcome } from '#platform/runtime/transport/transport.ts';
import type { DeviceAgentInvoke } from '#rarezaz/main/cloud/stream-endpoints.ts';
import type { CloudUser } from '#rarezaz/shared/cloud.ts';
import type { BuilderInvokeRequest } from '#rarezaz/shared/stream-relay.ts';
import { PackageSigner } from './app-package.ts';
import { refuse } from './refuse.ts';
import { Turn, type TurnScript } from './turn.ts';

/**
 * An app as the service holds it: the current draft in `spec`, and beside it whatever was last
 * published.
 */
export interface ServiceApp {
  readonly id: string;
  ownerId: string;
  /**
   * Replace this as a whole when the draft changes. `published` may point to the same object, so a
   * change inside it would alter the published version too.
   */
  spec: { readonly meta: { readonly id: string; readonly name: unknown; readonly target?: string } };
  /** The version that is published, with its document as it was then. */
  published: { readonly versionId: string; readonly spec: ServiceApp['spec'] } | undefined;
  isRevoked: boolean;
  updatedAt: string;
  readonly assets: Map<string, { readonly bytes: Uint8Array<ArrayBuffer>; readonly mimeType: string }>;
  readonly collections: Record<string, Record<string, unknown>[]>;
  /**
   * Starts with one session, which `addApp` creates.
   */
  readonly builderSessions: { readonly id: string; readonly name: string | null }[];
}

/** What the service holds and does, apart from its HTTP. */
export class ServiceData {
  readonly users = new Map<string, CloudUser>();
  readonly apps = new Map<string, ServiceApp>();
  readonly turns = new Map<string, Turn>();
  readonly packages = new PackageSigner();
  /** The built-in operations that the service runs, by name. */
  readonly operations: Record<string, (params: Record<string, unknown>, appId: string) => unknown> = {
    'platform.ai.generate': ({ prompt }) => ({ text: `An answer to: ${prompt}` }),
    'platform.ai.describeImage': () => ({ text: 'A picture.' }),
    'platform.ai.generateImage': ({ prompt }, appId) => this.#draw(String(prompt), appId),
    'platform.notify.owner': () => ({ delivered: true }),
    'platform.geo.geocode': () => ({ found: false, results: [] }),
  };
  aiScript: TurnScript<AiStreamRequest> = ({ params }) => [
    { t: 'delta', text: 'An answer to: ' },
    { t: 'delta', text: String(params.prompt) },
    { t: 'done' },
  ];
  agentScript: TurnScript<DeviceAgentInvoke> = ({ prompt }: AgentInvokeRequest) => [
    { type: 'assistant-text', text: `You said: ${prompt}` },
    { type: 'result', text: `You said: ${prompt}` },
    { type: 'done' },
  ];
  builderScript: TurnScript<BuilderInvokeRequest> = ({ prompt }) => [
    { type: 'assistant-text', text: `You asked for: ${prompt}` },
    { type: 'result', subtype: 'success' },
    { type: 'done' },
  ];
  /** The name that it gives to a session's text; null skips. */
  sessionName: (text: string) => string | null = text => text.slice(0, 40);
  readonly outcomes = new Map<string, InvokeOutcome[]>();
  /** Session to agent to its chat. */
  readonly transcripts = new Map<string, Record<string, unknown[]>>();
  /** What it made for apps, by file id. */
  readonly files = new Map<string, { readonly bytes: Uint8Array<ArrayBuffer>; readonly mimeType: string }>();
  /** What hosts answered to the operations that agents called on them. */
  readonly toolAnswers: unknown[] = [];

  /**
   * Token to user id. It is private, so tokens come and go only through `issueToken` and
   * `revokeToken`.
   */
  readonly #tokens = new Map<string, string>();

  addUser(username: string): CloudUser {
    // The id follows from the name, so `ada` is `user-ada` each time. Adding a name again replaces
    // the user object, but tokens and apps that hold the id still find it.
    const id = `user-${username}`;
    const user = {
      id,
      username,
      displayName: username,
      avatarUrl: null,
      email: `${username}@example.org`,
      role: 'user',
    };
    this.users.set(id, user);
    return user;
  }

  /** Signs a device in and gives it its token. */
  issueToken(user: CloudUser = this.addUser('ada')): string {
    // 32 random bytes make 64 hex digits, so a token has 67 characters with its prefix.
    const token = `kv_${randomBytes(32).toString('hex')}`;
    // Stores the id and not the user, so that `userOf` returns the user as it is at the time of
    // the lookup.
    this.#tokens.set(token, user.id);
    return token;
  }

  /**
   * Ends this token alone; others of the same user stay valid. An unknown token changes nothing.
   */
  revokeToken(token: string): void {
    this.#tokens.delete(token);
  }

  /**
   * Adds an app under the id in its document, replacing any app that has the same one. Without
   * options it belongs to `ada` and is not published.
   */
  addApp(document: object, { owner = this.addUser('ada'), isPublished = false } = {}): ServiceApp {
    // A cast and no check: the caller must pass a document with a `meta.id`.
    const spec = document as ServiceApp['spec'];
    const app: ServiceApp = {
      id: spec.meta.id,
      ownerId: owner.id,
      spec,
      published: undefined,
      isRevoked: false,
      updatedAt: new Date().toISOString(),
      assets: new Map(),
      collections: {},
      builderSessions: [{ id: randomUUID(), name: 'Builder' }],
    };
    this.apps.set(app.id, app);
    // Must come after the app is in the map, because `publish` looks it up there by id.
    if (isPublished) this.publish(app.id);
    return app;
  }

  /**
   * Makes the current draft the published version, in place of the one before. An unknown app id
   * is ignored.
   */
  publish(appId: string, versionId: string = randomUUID()): void {
    const app = this.apps.get(appId);
    if (app) app.published = { versionId, spec: app.spec };
  }

  userOf(token: string): CloudUser | undefined {
    // An unknown or revoked token is looked up as an id that `addUser` never creates, so the
    // result is undefined.
    return this.users.get(this.#tokens.get(token) ?? '');
  }

  /** Starts a turn, in place of an earlier one under the same key, and follows it. */
  startTurn(key: string, events: AsyncIterable<unknown> | Iterable<unknown>): Response {
    // Only the map entry changes. A response that already follows the earlier turn holds that
    // `Turn` itself and is not moved to the new one.
    this.turns.set(key, new Turn(events));
    return this.followTurn(key, -1);
  }

  /**
   * Streams a turn as server-sent events from the given position, or answers 404 if the key has no
   * turn.
   */
  followTurn(key: string, fromSeq: number): Response {
    const turn = this.turns.get(key);
    if (!turn) return refuse(404, 'There is no such turn');
    // `Response` needs a web stream, so the turn's events go through a Node stream first. The cast
    // bridges the separate types that Node and the web platform declare for it.
    return new Response(Readable.toWeb(Readable.from(turn.follow(fromSeq))) as ReadableStream<Uint8Array>, {
      headers: { 'content-type': 'text/event-stream' },
    });
  }

  /**
   * Makes an SVG of the prompt, stores it and returns the address at which it can be fetched.
   */
  #draw(prompt: string, appId: string): object {
    const [fileId, mimeType] = [randomUUID(), 'image/svg+xml'];
    // Drops the two characters that could start a tag or an entity and break the SVG.
    const words = prompt.replace(/[<&]/g, '');
    const image = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 400 400"><text x="20" y="200">${words}</text></svg>`;
    // The address below ends in this same id, which is the key for finding the bytes again.
    this.files.set(fileId, { bytes: new TextEncoder().encode(image), mimeType });
    const url = `/api/apps/${encodeURIComponent(appId)}/file/${fileId}`;
    return { fileId, url, name: 'image.svg', mimeType, used: this.files.size, remaining: 10, cap: 10 };
  }
}
