import { TaskQueue } from '#base/keyed-queue.ts';
import { isPlainRecord, ownField } from '#base/records.ts';
import { withTimeout } from '#base/with-timeout.ts';
import { innerAgentSessionEntries } from '#infra/db/schema.ts';
import { type LoadedApp, loadAppForViewer } from '#modules/apps/load.ts';
import { getSessionState } from '#modules/apps/sessions/session-state.ts';
import {
  createSession,
  getOrCreateLatestSession,
  getOrCreatePreviewSession,
  listSessions,
  loadSessionForViewer,
  runtimeTemplateName,
  type SessionRecord,
} from '#modules/apps/sessions/session-store.ts';
import { innerAgentSubpath, listUiMessages } from '#modules/apps/sessions/transcripts.ts';
import type { UiMessage } from '#platform/agent/transcript-replay.ts';
import type { AgentMessage } from '#platform/runtime/state/store.ts';
import type { SessionState } from '#platform/runtime/transport/transport.ts';
import type { AppViewer, OpenedApp, SessionSummary } from '#rarezaz/shared/installed-app.ts';
import type { CloudClient } from '../cloud/cloud.ts';
import type { RarezazRuntime } from '../runtime/rarezaz-runtime.ts';
import type { AppStore } from './app-store.ts';

/** Timeout for fetching agent chats while an app opens, so that a slow network doesn't block the window. */
export const CLOUD_REPLAY_TIMEOUT_MS = 2500;

const MAX_LISTED = 100;

export interface PreviewSessionInfo {
  readonly id: string;
  readonly initialState: SessionState;
}

type SessionCloud = Pick<CloudClient, 'account' | 'agentMessages' | 'deleteSessionAnchor'>;

/** Opens apps and their sessions for the device's user. */
export class AppSessions {
  readonly #viewer: RarezazRuntime['viewer'];
  readonly #apps: AppStore;
  readonly #cloud: SessionCloud | undefined;
  readonly #deletions = new TaskQueue(8);
  readonly #appBySession = new Map<string, string>();

  constructor({ viewer }: Pick<RarezazRuntime, 'viewer'>, apps: AppStore, cloud?: SessionCloud) {
    this.#viewer = viewer;
    this.#apps = apps;
    this.#cloud = cloud;
  }

  /** Loads everything the app's window needs. Falls back to the latest session. */
  async open(appId: string, sessionId?: string): Promise<OpenedApp> {
    const app = await this.#apps.get(appId);
    if (!app) throw new Error('app is not installed');
    if (app.revoked) throw new Error('This app has been revoked by its author or the platform');
    const loaded = await this.#load(appId);
    const session = await this.#choose(loaded, sessionId);
    // Fetch the chats first: it can be slow, and state read before it could be stale.
    const initialMessages = await this.#agentChats(loaded, session.id);
    return {
      app,
      spec: loaded.spec,
      viewer: this.viewer,
      session: toSummary(session),
      sessions: await this.listSessions(appId),
      initialState: await getSessionState(loaded.ownerId, session.id, loaded.spec.session?.initialState),
      initialMessages,
      initialActivities: [],
    };
  }

  get viewer(): AppViewer {
    const { name = null, avatar = null } = this.#cloud?.account.profile ?? {};
    return { id: this.#viewer.user.id, name, avatar };
  }

  /** Resolves the session a window shows: the requested one, else the latest, which is created if needed. */
  async resolveSessionId(appId: string, sessionId?: string): Promise<string> {
    return (await this.#choose(await this.#load(appId), sessionId)).id;
  }

  /** The session's app, or undefined if there is no such session. Read once, since it never changes. */
  async appOf(sessionId: string): Promise<string | undefined> {
    const known = this.#appBySession.get(sessionId);
    if (known !== undefined) return known;
    const session = await loadSessionForViewer(this.#viewer, sessionId);
    if (session) this.#appBySession.set(sessionId, session.appId);
    return session?.appId;
  }

  /** Newest first. */
  async listSessions(appId: string): Promise<SessionSummary[]> {
    const { owner } = this.#viewer;
    const sessions = await listSessions(owner.userId, appId, 'runtime', owner, { limit: MAX_LISTED });
    return sessions.map(toSummary);
  }

  async createSession(appId: string): Promise<SessionSummary> {
    const { ownerId, name, spec } = await this.#load(appId);
    const session = await createSession(ownerId, appId, {
      ...this.#viewer.owner,
      initialState: spec.session?.initialState,
      name: runtimeTemplateName(name, new Date()),
    });
    return toSummary(session);
  }

  /** Gets or creates the app's single Builder preview session. */
  async previewSession(appId: string): Promise<PreviewSessionInfo> {
    const { ownerId, spec } = await this.#load(appId);
    const initialState = spec.session?.initialState;
    const { id } = await getOrCreatePreviewSession(ownerId, appId, initialState);
    return { id, initialState: await getSessionState(ownerId, id, initialState) };
  }

  /** Deletes the agent chats of sessions that are gone here. Best effort: deleting must also work offline. */
  deleteFromService(sessionIds: readonly string[]): void {
    for (const id of sessionIds) {
      void this.#deletions.run(async () => this.#cloud?.deleteSessionAnchor(id)).catch(() => {});
    }
  }

  async #load(appId: string): Promise<LoadedApp> {
    const app = await loadAppForViewer(this.#viewer, appId, { draft: true });
    if (!app) throw new Error('app not found');
    return app;
  }

  async #choose({ id, ownerId, name, spec }: LoadedApp, sessionId: string | undefined): Promise<SessionRecord> {
    const requested = sessionId === undefined ? null : await loadSessionForViewer(this.#viewer, sessionId);
    if (requested?.appId === id) return requested;
    return getOrCreateLatestSession(ownerId, id, this.#viewer.owner, spec.session?.initialState, name);
  }

  /** Agent chats are stored by the service, but a local transcript takes precedence. */
  async #agentChats({ id, spec }: LoadedApp, sessionId: string): Promise<AgentMessage[]> {
    const names = Object.entries(spec.agents ?? {}).flatMap(([name, { mode }]) => (mode === 'main' ? name : []));
    const remote = await this.#cloudChats(id, sessionId, names);
    const chats = names.map(async name => {
      const local = await listUiMessages(innerAgentSessionEntries, sessionId, innerAgentSubpath(name));
      const messages = local.length > 0 ? local : ((ownField(remote, name) ?? []).filter(isPlainRecord) as UiMessage[]);
      return messages.map(message => toAgentMessage(name, message));
    });
    return (await Promise.all(chats)).flat();
  }

  /** A timeout or a failed request gives empty chats, so that apps still open offline. */
  async #cloudChats(appId: string, sessionId: string, names: readonly string[]): Promise<Chats> {
    if (!this.#cloud || names.length === 0) return {};
    const chats = this.#cloud.agentMessages(appId, sessionId, names).catch(() => ({}));
    return withTimeout(CLOUD_REPLAY_TIMEOUT_MS, chats, {});
  }
}

/** Messages by agent name. */
type Chats = Awaited<ReturnType<CloudClient['agentMessages']>>;

const toSummary = ({ id, name, createdAt }: SessionRecord): SessionSummary => ({
  id,
  name,
  createdAt: createdAt.toISOString(),
});

function toAgentMessage(agentName: string, message: UiMessage): AgentMessage {
  if (message.role === 'user') {
    const { id, role, text } = message;
    return { id, agentName, role, kind: 'user-text', text, status: 'done' };
  }
  return { ...message, agentName, kind: 'assistant-text' };
}
