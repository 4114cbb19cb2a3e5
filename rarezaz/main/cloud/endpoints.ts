// The service's request/response endpoints, one table row each. Transport and error mapping are in connection.ts.

import { z } from 'zod';
import type { CloudOpScope, SessionTextName, SessionTextToName } from '#infra/control-plane/local/cloud-hooks.ts';
import type { UiMessage } from '#platform/agent/transcript-replay.ts';
import type { SpecRequirements } from '#platform/dsl/compatibility/requirements.ts';
import type { OpEnvelope } from '#platform/operations/op-exec.ts';
import type { InvokeOutcome } from '#platform/runtime/transport/transport.ts';
import type { BuilderAnswer, NewCloudApp } from '#rarezaz/shared/api.ts';
import type { BuilderSession, BuilderTurnState, TokenStats } from '#rarezaz/shared/builder.ts';
import type { CloudApp, CloudUser, TierAccess } from '#rarezaz/shared/cloud.ts';
import type { AppAuthor } from '#rarezaz/shared/installed-app.ts';
import { CloudError } from '../errors.ts';
import { type CloudConnection, ensureOk, mapNetworkError, readJson, unreadableReply } from './connection.ts';
import * as replies from './reply-schemas.ts';
import { type CloudRequest, get, post, route } from './request-builders.ts';

export const MAX_PACKAGE_BYTES = 256 * 1024 * 1024;

/** Calls reject with a `CloudError` unless documented otherwise. */
export interface CloudCalls {
  /** Checks a package's signature and whether it has been revoked. */
  verifyPackage(proof: PackageProof): Promise<PackageVerdict>;
  checkUpdates(installed: readonly InstalledVersion[]): Promise<{ readonly updates: readonly OfferedUpdate[] }>;
  checkRevocations(
    installed: readonly InstalledVersion[],
  ): Promise<{ readonly revoked: readonly { readonly appId: string }[] }>;

  /** Runs a platform operation in the service. Never rejects: failures are returned in the envelope. */
  dispatchPlatformOp(operation: string, params: unknown, scope: CloudOpScope): Promise<OpEnvelope>;
  /** Never rejects: any failure gives the outcome "skip". */
  nameSessionText(text: SessionTextToName): Promise<SessionTextName>;

  /** Null when nobody is signed in. */
  me(): Promise<CloudUser | null>;
  listOwnApps(): Promise<{ readonly apps: readonly CloudApp[] }>;
  tierAccess(): Promise<TierAccess>;
  /** Returns the new app's id. */
  createApp(fields: NewCloudApp): Promise<string>;
  ownAppSpec(appId: string): Promise<OwnDraft>;
  /** Null when there is no such asset. */
  fetchAppAsset(appId: string, name: string): Promise<AssetContent | null>;
  /** A file the service generated for an app, such as an image. Null if there is no such file. */
  fetchAppFile(appId: string, fileId: string): Promise<AssetContent | null>;
  /** The rows of each collection that the caller may see. */
  appData(appId: string): Promise<Readonly<Record<string, readonly Readonly<Record<string, unknown>>[]>>>;
  /** "latest" is the published version. */
  downloadPackage(appId: string, version: 'latest' | 'draft'): Promise<Uint8Array>;

  builderAnswer(answer: BuilderAnswer): Promise<void>;
  builderTurnState(session: { appId: string; sessionId: string }): Promise<BuilderTurnState>;
  builderTokenUsage(session: { appId: string; sessionId: string }): Promise<TokenStats>;
  builderSessions(appId: string): Promise<readonly BuilderSession[]>;
  createBuilderSession(appId: string): Promise<BuilderSession>;

  answerAgentToolCall(answer: DeviceToolAnswer): Promise<void>;
  agentOutcomes(sessionId: string): Promise<readonly InvokeOutcome[]>;
  /** The session's chat messages by agent name, in the same format as a local transcript. */
  agentMessages(
    appId: string,
    sessionId: string,
    agents: readonly string[],
  ): Promise<Readonly<Record<string, readonly UiMessage[]>>>;
  /** Deletes the service's data for a local session. */
  deleteSessionAnchor(sessionId: string): Promise<void>;
}

export interface PackageProof {
  readonly manifest: unknown;
  readonly signature: unknown;
  /** SHA-256 of the manifest's text. */
  readonly contentHash: string;
}

export interface PackageVerdict {
  readonly ok: boolean;
  readonly reason?: string | undefined;
  readonly revoked?: boolean | undefined;
  readonly provenance?: string | undefined;
  readonly author?: AppAuthor | undefined;
}

export interface InstalledVersion {
  readonly appId: string;
  readonly versionId: string | null;
}

export interface OfferedUpdate {
  readonly appId: string;
  readonly latestVersionId: string;
  readonly requires: SpecRequirements;
}

/** The current draft of one of the user's own apps. */
export interface OwnDraft {
  readonly spec: unknown;
  readonly versionId: string;
  readonly requires?: SpecRequirements | undefined;
  readonly assets: readonly { readonly name: string; readonly mimeType?: string | undefined }[];
  readonly builderSession: BuilderSession;
  readonly liveTurnActive: boolean;
  readonly builderModelTier: string | null;
}

export interface AssetContent {
  readonly bytes: Uint8Array;
  readonly mimeType: string;
}

/** The result of an operation that a cloud agent ran on this device. */
export type DeviceToolAnswer = {
  readonly appId: string;
  readonly sessionId: string;
  readonly agentName: string;
  readonly callId: string;
} & (
  | { readonly ok: true; readonly value: unknown }
  | { readonly ok: false; readonly error: string; readonly code: string }
);

interface Endpoint<Args extends readonly unknown[], Reply> {
  /** Returning undefined skips the request and gives the `signedOut` result. */
  readonly request: (...args: Args) => CloudRequest | undefined;
  /**
   * What happens when signed out: "refuse" fails the call, and a function replaces its result, without waiting until the
   * stored token has been read. If absent, the request is sent anyway.
   */
  readonly signedOut?: 'refuse' | (() => Reply);
  /** Reads the JSON body of a successful reply. If absent, the body is ignored. */
  readonly reply?: z.ZodType<Reply>;
  /** Handles the raw response, for non-JSON bodies or statuses with a special meaning. */
  readonly read?: (response: Response, ...args: Args) => Promise<Reply>;
  /** If absent, the limit of all replies. */
  readonly maxBytes?: number;
  /** Turns an error into a result, or rethrows it. */
  readonly failed?: (error: CloudError) => Reply;
}

type Endpoints = {
  readonly [Name in keyof CloudCalls]: Endpoint<Parameters<CloudCalls[Name]>, Awaited<ReturnType<CloudCalls[Name]>>>;
};

const ENDPOINTS: Endpoints = {
  verifyPackage: { request: proof => post('/api/rarezaz/verify', proof), reply: replies.packageVerdict },
  checkUpdates: { request: installed => post('/api/rarezaz/updates', { installed }), reply: replies.updates },
  checkRevocations: {
    request: installed => post('/api/rarezaz/revocations', { installed }),
    reply: replies.revocations,
  },

  dispatchPlatformOp: {
    // Omit the session id: the service doesn't know local sessions and would reject it.
    request: (operation, params, { appId }) =>
      post('/api/run/operation', { appId, operation, params, origin: 'mount' }),
    reply: replies.operationResult,
    failed: ({ message, code }) => ({ ok: false, error: message, code, expected: true }),
  },
  nameSessionText: {
    request: text => post('/api/rarezaz/name-session', text),
    signedOut: () => ({ outcome: 'skip' }),
    reply: replies.sessionName,
    failed: () => ({ outcome: 'skip' }),
  },

  me: {
    request: () => get('/api/rarezaz/me'),
    signedOut: () => null,
    reply: replies.user,
    failed: error => {
      if (error.status === 401) return null;
      throw error;
    },
  },
  listOwnApps: { request: () => get('/api/rarezaz/apps'), signedOut: 'refuse', reply: replies.ownApps },
  tierAccess: { request: () => get('/api/usage/tier-access'), signedOut: 'refuse', reply: replies.tierAccess },
  createApp: { request: fields => post('/api/apps', fields), signedOut: 'refuse', reply: replies.newAppId },
  ownAppSpec: {
    request: appId => get(route`/api/rarezaz/apps/${appId}/spec`),
    signedOut: 'refuse',
    reply: replies.ownDraft,
  },
  fetchAppAsset: {
    request: (appId, name) => get(route`/api/apps/${appId}/asset/${name}`),
    read: readAsset,
  },
  fetchAppFile: { request: (appId, fileId) => get(route`/api/apps/${appId}/file/${fileId}`), read: readAsset },
  appData: { request: appId => get(route`/api/apps/${appId}/data`), reply: replies.appData },
  downloadPackage: {
    request: (appId, version) => get(`${route`/api/rarezaz/apps/${appId}/package`}?version=${version}`),
    maxBytes: MAX_PACKAGE_BYTES,
    read: async response => mapNetworkError((await ensureOk(response)).bytes()),
  },

  builderAnswer: { request: answer => post('/api/build/invoke/answer', answer), signedOut: 'refuse' },
  builderTurnState: {
    request: session => get('/api/build/turn-state', session),
    signedOut: 'refuse',
    reply: replies.turnState,
  },
  builderTokenUsage: {
    request: session => get('/api/build/token-usage', session),
    signedOut: 'refuse',
    reply: replies.tokenStats,
  },
  builderSessions: {
    request: appId => get(route`/api/apps/${appId}/sessions`, { kind: 'builder' }),
    signedOut: 'refuse',
    reply: replies.builderSessions,
  },
  createBuilderSession: {
    request: appId => post(route`/api/apps/${appId}/sessions`, { kind: 'builder' }),
    signedOut: 'refuse',
    reply: replies.newBuilderSession,
  },

  answerAgentToolCall: { request: answer => post('/api/agent/tool-result', answer) },
  agentOutcomes: {
    request: sessionId => get('/api/agent/outcome', { sessionId }),
    // For an empty list, pages would give up the actions that wait for an outcome.
    signedOut: 'refuse',
    read: async response => {
      if (response.status === 404) return [];
      return readReply(replies.agentOutcomes, await readJson(await ensureOkStatus(response)));
    },
  },
  agentMessages: {
    request: (appId, sessionId, agents) =>
      agents.length === 0
        ? undefined
        : get(route`/api/rarezaz/sessions/${sessionId}/agent-messages`, { appId, agents: agents.join(',') }),
    signedOut: () => ({}),
    reply: replies.agentMessages,
  },
  deleteSessionAnchor: {
    request: sessionId => ({ path: route`/api/rarezaz/sessions/${sessionId}`, method: 'DELETE' }),
    signedOut: 'refuse',
    read: async response => {
      if (response.status !== 404) await ensureOkStatus(response);
    },
  },
};

export function cloudCalls(connection: CloudConnection): CloudCalls {
  const calls = Object.entries(ENDPOINTS).map(([name, endpoint]) => [
    name,
    (...args: unknown[]) => call(connection, endpoint as Endpoint<readonly unknown[], unknown>, args),
  ]);
  return Object.fromEntries(calls) as CloudCalls;
}

async function call(
  connection: CloudConnection,
  { request, signedOut, reply, read, maxBytes, failed }: Endpoint<readonly unknown[], unknown>,
  args: readonly unknown[],
): Promise<unknown> {
  const built = request(...args);
  if (signedOut === 'refuse') await connection.requireSignIn();
  else if (signedOut && !(built && connection.status().loggedIn)) return signedOut();
  const { path = '', ...init } = built ?? {};
  try {
    if (read) return await read(await connection.fetch(path, init, maxBytes), ...args);
    const body = await connection.json(path, init);
    return reply && readReply(reply, body);
  } catch (error) {
    if (failed) return failed(error as CloudError);
    throw error;
  }
}

/** Throws a `CloudError` for a body that the schema refuses. */
function readReply<Reply>(schema: z.ZodType<Reply>, body: unknown): Reply {
  const { success, data, error } = schema.safeParse(body);
  if (success) return data;
  throw unreadableReply(z.prettifyError(error));
}

async function readAsset(response: Response, _appId: string, name: string): Promise<AssetContent | null> {
  if (response.status === 404) return null;
  if (!response.ok) throw new CloudError(`asset ${name}: HTTP ${response.status}`, response.status);
  const mimeType = response.headers.get('content-type')?.split(';')[0]?.trim();
  return { bytes: await mapNetworkError(response.bytes()), mimeType: mimeType || 'application/octet-stream' };
}

/** Like `ensureOk`, for endpoints whose error texts aren't meant for users. */
async function ensureOkStatus(response: Response): Promise<Response> {
  if (!response.ok) throw new CloudError(`HTTP ${response.status}`, response.status);
  return response;
}
