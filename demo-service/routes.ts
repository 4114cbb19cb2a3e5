/*
 * Maps each method and path to a handler that works on the shared service state: apps, turns,
 * transcripts, outcomes and packages. `signedIn` and `withOwnApp` wrap handlers so that the checks
 * on user and owner run before the handler's own code. Handlers that run a model start a named
 * turn, and the subscribe routes find it again by building the same name from the query. At load,
 * the table is compiled into `ROUTES`, whose entries pair a method and a URL pattern with the
 * handler.
 */
import { randomUUID } from 'node:crypto';
import { computeSpecRequirements } from '#platform/dsl/compatibility/requirements.ts';
import type { AgentReattachRequest, AiStreamRequest } from '#platform/runtime/transport/transport.ts';
import type { InstalledVersion, PackageProof } from '#rarezaz/main/cloud/endpoints.ts';
import type { DeviceAgentInvoke } from '#rarezaz/main/cloud/stream-endpoints.ts';
import type { CloudUser } from '#rarezaz/shared/cloud.ts';
import type { BuilderInvokeRequest } from '#rarezaz/shared/stream-relay.ts';
import { refuse } from './refuse.ts';
import type { ServiceApp, ServiceData } from './service-data.ts';
import { connectPage } from './sign-in-page.ts';

/** One request, with what the service made of it. */
export interface ServiceCall {
  readonly method: string;
  readonly url: URL;
  readonly headers: Headers;
  readonly body: Buffer;
  /**
   * Undefined for a request without a known user. `signedIn` refuses such a request, but its
   * handlers still see the optional type and so write `user?.id`.
   */
  readonly user: CloudUser | undefined;
  /** The named segments of the path. */
  readonly params: Readonly<Record<string, string>>;
  /**
   * `T` is the caller's claim about the body. Types are gone at run time, so naming one checks
   * nothing.
   */
  json<T>(): T;
}

/** A plain value is sent as JSON. */
export type Answer = Response | object | Promise<Response | object>;
export type Handler = (call: ServiceCall, service: ServiceData) => Answer;

const signedIn =
  (handler: Handler): Handler =>
  (call, service) =>
    call.user ? handler(call, service) : refuse(401, 'Sign in first', 'unauthorized');

/** For routes of the app that the path or the query names, which only its owner may use. */
const withOwnApp = (handler: (app: ServiceApp, call: ServiceCall, service: ServiceData) => Answer): Handler =>
  signedIn((call, service) => {
    // An `appId` in the path wins over one in the query. An unknown app and another user's app get
    // the same 404, so the reply does not reveal which ids exist.
    const app = service.apps.get(call.params.appId ?? call.url.searchParams.get('appId') ?? '');
    return app && app.ownerId === call.user?.id ? handler(app, call, service) : refuse(404, 'App not found');
  });

/**
 * Accepts undefined so that callers can pass the result of a map lookup straight in, and a missing
 * file becomes a 404.
 */
const bytesOf = (file: { readonly bytes: Uint8Array<ArrayBuffer>; readonly mimeType: string } | undefined): Response =>
  file ? new Response(file.bytes, { headers: { 'content-type': file.mimeType } }) : refuse(404, 'File not found');

interface OperationCall {
  readonly appId: string;
  readonly operation: string;
  readonly params?: Record<string, unknown>;
}

/**
 * If a parameter is repeated, the last one wins: `?version=a&version=draft` gives `{ version:
 * 'draft' }`.
 */
const query = ({ url }: ServiceCall): Record<string, string> => Object.fromEntries(url.searchParams);
/**
 * The name of an agent's turn, as in "agent app-1 s1 helper". Invoke and subscribe must both build
 * it here, or a client could not get back to its running turn. The first word keeps agent turns
 * apart from builder and `ai` turns.
 */
const agentTurn = ({ appId, sessionId, agentName }: Pick<AgentReattachRequest, 'appId' | 'sessionId' | 'agentName'>) =>
  `agent ${appId} ${sessionId} ${agentName}`;
/**
 * Has no agent name, so a session has one builder turn name. The spec, invoke, subscribe and
 * turn-state routes all depend on it.
 */
const builderTurn = (appId: string, sessionId: string) => `builder ${appId} ${sessionId}`;

/**
 * Each key is a method, one space and a path pattern. The code that builds `ROUTES` splits at that
 * space, so a key must not contain another.
 */
const HANDLERS: Readonly<Record<string, Handler>> = {
  'GET /rarezaz/connect': ({ url }, service) => connectPage(url, service),
  'DELETE /api/rarezaz/device-token/current': signedIn(({ headers }, service) => {
    // Revokes the very token that this request was made with. The slice drops the seven characters
    // of "Bearer " and leaves the bare token.
    service.revokeToken(headers.get('authorization')?.slice('Bearer '.length) ?? '');
    return { ok: true };
  }),
  'GET /api/rarezaz/me': signedIn(({ user }) => ({ user })),
  'GET /api/usage/tier-access': signedIn(() => ({
    tiers: ['basic', 'advanced', 'pro'].map(tier => ({
      tier,
      state: tier === 'basic' ? 'tokens' : 'locked',
      remainingTokens: tier === 'basic' ? 50_000 : null,
      capTokens: tier === 'basic' ? 100_000 : null,
    })),
    creditBalanceMicro: 0,
  })),

  'GET /api/rarezaz/apps': signedIn(({ user }, { apps }) => ({
    apps: [...apps.values()]
      .filter(({ ownerId }) => ownerId === user?.id)
      .map(({ id, spec: { meta }, published, updatedAt }) => ({
        id,
        name: String(meta.name),
        description: null,
        target: meta.target ?? 'web',
        updatedAt,
        publishedVersionId: published?.versionId ?? null,
        landingPath: `/apps/${id}`,
      })),
  })),
  'POST /api/apps': signedIn((call, service) => {
    const { target = 'web' } = call.json<{ target?: string }>();
    // The id is made here and goes into `meta.id` as well as the reply, so the client can address
    // the new app at once.
    const id = `app-${randomUUID()}`;
    const spec = { version: '0.1', meta: { id, name: 'New app', target }, pages: {} };
    service.addApp(spec, { owner: call.user });
    return { appId: id };
  }),
  'GET /api/rarezaz/apps/:appId/spec': withOwnApp(({ id, spec, updatedAt, assets, builderSessions }, _, { turns }) => {
    // New sessions are put at the front, so the first is the latest. For an app without sessions
    // this is undefined, and JSON then leaves out `builderSession`.
    const session = builderSessions[0];
    // The draft's version id follows from the time of the last edit in milliseconds: an
    // `updatedAt` of 1970-01-01T00:00:01.000Z gives "draft-1000". Whatever changes the app must
    // also move `updatedAt`, or clients see the same version id.
    return {
      spec,
      versionId: `draft-${Date.parse(updatedAt)}`,
      requires: computeSpecRequirements(spec),
      assets: [...assets].map(([name, { mimeType }]) => ({ name, mimeType })),
      builderSession: session,
      liveTurnActive: turns.get(builderTurn(id, session?.id ?? ''))?.isLive ?? false,
      builderModelTier: 'basic',
    };
  }),
  'GET /api/apps/:appId/asset/:name': ({ params }, { apps }) =>
    bytesOf(apps.get(params.appId ?? '')?.assets.get(params.name ?? '')),
  'GET /api/apps/:appId/file/:fileId': ({ params }, { files }) => bytesOf(files.get(params.fileId ?? '')),
  'GET /api/apps/:appId/data': withOwnApp(({ collections }) => ({ collections })),

  'GET /api/rarezaz/apps/:appId/package': (call, service) => {
    const app = service.apps.get(call.params.appId ?? '');
    if (!app) return refuse(404, 'App not found');
    // Only the exact value "draft" selects the draft. With another value or none, the published
    // version is packed, and an app without one gets a 404 with its own code.
    const isDraft = query(call).version === 'draft';
    const version = isDraft ? { versionId: 'draft', spec: app.spec } : app.published;
    if (!version) return refuse(404, 'This app has no published version', 'unpublished');
    const { ownerId, assets } = app;
    const name = String(version.spec.meta.name);
    return new Response(service.packages.pack({ ...version, name, author: { userId: ownerId }, assets }));
  },
  'POST /api/rarezaz/verify': (call, service) => {
    const { manifest, signature, contentHash } = call.json<PackageProof>() as {
      manifest: { app: { id: string } };
      signature: { value: string };
      contentHash: string;
    };
    // A failed check is a result, not an error: it is sent as a plain object with `ok: false` and
    // a reason. The signature comes first, so a package with a bad one is never reported as
    // revoked.
    if (!service.packages.isGenuine(contentHash, signature)) return { ok: false, reason: 'bad_signature' };
    const app = service.apps.get(manifest.app.id);
    if (app?.isRevoked) return { ok: false, reason: 'revoked', revoked: true };
    const author = service.users.get(app?.ownerId ?? '');
    // `call.user &&` matters when both the user and the author are unknown: comparing undefined
    // with undefined would otherwise give "own".
    return {
      ok: true,
      provenance: call.user && call.user.id === author?.id ? 'own' : 'reviewed',
      author: author && { userId: author.id, username: author.username, displayName: author.displayName },
    };
  },
  'POST /api/rarezaz/updates': (call, { apps }) => ({
    updates: call.json<{ installed: InstalledVersion[] }>().installed.flatMap(({ appId, versionId }) => {
      // Versions are compared for equality only, with no notion of newer. If "v2" is published, an
      // installed "v1" yields one update and an installed "v2" yields none. Unknown and
      // unpublished apps are left out.
      const published = apps.get(appId)?.published;
      if (!published || published.versionId === versionId) return [];
      return { appId, latestVersionId: published.versionId, requires: computeSpecRequirements(published.spec) };
    }),
  }),
  'POST /api/rarezaz/revocations': (call, { apps }) => ({
    revoked: call
      .json<{ installed: InstalledVersion[] }>()
      .installed.filter(({ appId }) => apps.get(appId)?.isRevoked)
      .map(({ appId }) => ({ appId })),
  }),

  'POST /api/run/operation': signedIn(async (call, { operations }) => {
    const { operation, params, appId } = call.json<OperationCall>();
    // Operations are looked up by the name in the body. The app id is only handed on to the
    // operation and takes no part in the lookup.
    const run = operations[operation];
    if (!run) return refuse(404, `Operation '${operation}' not found`);
    return { result: await run(params ?? {}, appId) };
  }),
  'POST /api/rarezaz/name-session': signedIn((call, service) => {
    // Null means that the service has no name to offer, which the client learns as the outcome
    // "skip" rather than as an error.
    const name = service.sessionName(call.json<{ contextText: string }>().contextText);
    return name === null ? { outcome: 'skip' } : { outcome: 'named', name };
  }),

  'POST /api/run/ai/stream': signedIn((call, service) =>
    service.startTurn(`ai ${randomUUID()}`, service.aiScript(call.json<AiStreamRequest>())),
  ),
  'POST /api/agent/invoke': signedIn((call, service) => {
    const request = call.json<DeviceAgentInvoke>();
    return service.startTurn(agentTurn(request), service.agentScript(request));
  }),
  'GET /api/agent/subscribe': signedIn((call, service) => {
    const { appId = '', sessionId = '', agentName = '', fromSeq } = query(call);
    return service.followTurn(agentTurn({ appId, sessionId, agentName }), Number(fromSeq));
  }),
  'POST /api/agent/tool-result': signedIn((call, { toolAnswers }) => {
    // Answers are only collected in the shared list, in order of arrival. The reply does not wait
    // for a turn to use them.
    toolAnswers.push(call.json());
    return { delivered: true };
  }),
  'GET /api/agent/outcome': signedIn((call, { outcomes }) => ({
    outcomes: outcomes.get(query(call).sessionId ?? '') ?? [],
  })),
  'GET /api/rarezaz/sessions/:sessionId/agent-messages': signedIn(({ params }, { transcripts }) => ({
    agents: transcripts.get(params.sessionId ?? '') ?? {},
  })),
  'DELETE /api/rarezaz/sessions/:sessionId': signedIn(({ params: { sessionId = '' } }, { transcripts, outcomes }) => {
    // The array makes both deletions run. With `||`, a deleted transcript would end the expression
    // early and leave the session's outcomes behind. A repeated request finds neither and gets a
    // 404.
    const isKnown = [transcripts.delete(sessionId), outcomes.delete(sessionId)].includes(true);
    return isKnown ? { ok: true } : refuse(404, 'Session not found');
  }),

  'POST /api/build/invoke': signedIn((call, service) => {
    const request = call.json<BuilderInvokeRequest>();
    return service.startTurn(builderTurn(request.appId, request.sessionId), service.builderScript(request));
  }),
  'GET /api/build/subscribe': signedIn((call, service) => {
    const { appId = '', sessionId = '', fromSeq } = query(call);
    return service.followTurn(builderTurn(appId, sessionId), Number(fromSeq));
  }),
  'POST /api/build/invoke/answer': signedIn(() => ({ ok: true })),
  'GET /api/build/turn-state': withOwnApp(({ id }, call, { turns }) => ({
    live: turns.get(builderTurn(id, query(call).sessionId ?? ''))?.isLive ?? false,
    messages: [],
  })),
  'GET /api/build/token-usage': withOwnApp(() => ({ input: 0, output: 0, cacheRead: 0, cacheCreate: 0, turns: 0 })),
  'GET /api/apps/:appId/sessions': withOwnApp(({ builderSessions }) => ({ sessions: builderSessions })),
  'POST /api/apps/:appId/sessions': withOwnApp(({ builderSessions }) => {
    const session = { id: randomUUID(), name: null };
    // Must go to the front, since the spec route takes the first entry as the current session.
    builderSessions.unshift(session);
    return { session };
  }),
};

/**
 * Patterns are compiled once at load. "GET /api/apps/:appId/data" becomes the method "GET" and a
 * pattern for "/api/apps/:appId/data", which captures `appId`.
 */
export const ROUTES = Object.entries(HANDLERS).map(([route, handler]) => {
  const [method = '', pathname = ''] = route.split(' ');
  return { method, pattern: new URLPattern({ pathname }), handler };
});
