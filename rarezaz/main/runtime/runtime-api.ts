// Runs operations on this device, as the device user, for app pages and for cloud agents.

import { Emitter } from '#base/emitter.ts';
import { fieldAt, ownField } from '#base/records.ts';
import { SerializedJson } from '#base/serialized-json.ts';
import { getControlPlane } from '#infra/control-plane/control-plane.ts';
import type { LocalControlPlane } from '#infra/control-plane/local/local-control-plane.ts';
import { isCloudServedPlatformOp } from '#infra/control-plane/local/op-facade.ts';
import { asDatabaseError } from '#infra/db/statement-errors.ts';
import { classifyError } from '#infra/errors.ts';
import { saveFile } from '#modules/apps/files/store.ts';
import { type LoadedApp, loadAppForViewer } from '#modules/apps/load.ts';
import { listSessionLogs } from '#modules/apps/logs/session-logs.ts';
import { buildContextText } from '#modules/apps/sessions/naming/session-naming.ts';
import type { SessionNamingRequest } from '#modules/apps/sessions/naming/types.ts';
import { sessionAcceptsAutoName } from '#modules/apps/sessions/session-names.ts';
import { type NewSessionState, updateSessionState, writeSessionState } from '#modules/apps/sessions/session-state.ts';
import { loadSessionForViewer, type SessionRecord } from '#modules/apps/sessions/session-store.ts';
import { assertStorageCapAllows, StorageCapError } from '#modules/billing/storage-cap.ts';
import type { AccessContext } from '#platform/dsl/access/access.ts';
import { runAppTask } from '#platform/operations/app-data/run-app-task.ts';
import type { MeterIdentity } from '#platform/operations/caller.ts';
import { invokeOperation, OperationNotFoundError, resolveOperationForApp } from '#platform/operations/invoke.ts';
import { isAgentSafeOperation, OperationParamsError, wholeParams } from '#platform/operations/operation.ts';
import { PLATFORM_BY_NAME } from '#platform/operations/registry.ts';
import type { InvokeOutcome, StoredFile } from '#platform/runtime/transport/transport.ts';
import type { FileUpload, HostOperationReply, RunOperationCall } from '#rarezaz/shared/api.ts';
import type { CloudCalls } from '../cloud/endpoints.ts';
import { CloudError, RouteError } from '../errors.ts';
import { previewAccess, rarezazAccess } from './access.ts';
import type { RarezazRuntime } from './rarezaz-runtime.ts';
import { SessionNamer } from './session-namer.ts';

/** An operation that a cloud agent asks this device to run. */
export interface AgentToolCallRequest {
  readonly appId: string;
  readonly sessionId: string;
  readonly agentName: string;
  /**
   * Names a custom operation of the app or a platform one; both must pass the same two checks.
   */
  readonly operation: string;
  readonly params?: Record<string, unknown> | undefined;
  /** The turn's own allow-list of operations. Without one, that of the agent applies. */
  readonly allowed?: readonly string[] | undefined;
}

type Params = Readonly<Record<string, unknown>>;

/** Writing this much takes less time than starting a process. */
const MAX_STATE_BYTES = 8_000_000;
/**
 * Counts log entries of all kinds, before those of agent turns are picked out.
 */
const MAX_LOGS = 200;
/**
 * Applies to the local outcomes first and again to the merged list.
 */
const MAX_OUTCOMES = 30;

/**
 * Acts for the device user throughout: each public method first loads the app or session as that
 * user, so an unknown id ends in a 404 before anything runs or is written. `session-named` is
 * emitted whenever a name arrives, so listeners also learn of one that comes after the reply of
 * the operation that caused it.
 */
export class RuntimeApi extends Emitter<{ 'session-named': [sessionId: string, name: string] }> {
  readonly #viewer: RarezazRuntime['viewer'];
  readonly #controlPlane: Pick<LocalControlPlane, 'dispatchCloudServedOp' | 'execOp'>;
  readonly #cloud: Pick<CloudCalls, 'agentOutcomes'>;
  readonly #namer = new SessionNamer();

  constructor({ viewer, local }: Pick<RarezazRuntime, 'viewer' | 'local'>, cloud: Pick<CloudCalls, 'agentOutcomes'>) {
    super();
    this.#viewer = viewer;
    this.#controlPlane = local.controlPlane;
    this.#cloud = cloud;
  }

  /**
   * Checks app and session, settles the access, runs the operation here or in the service, and
   * only then tries to name the session. A failed operation therefore names nothing.
   */
  async runOperation(call: RunOperationCall): Promise<HostOperationReply> {
    const { appId, sessionId, operation, params = {}, longParams, origin } = call;
    const app = await this.#loadApp(appId);
    // A session is optional, but one that is given must belong to the app.
    const session = sessionId === undefined ? undefined : await this.#loadSession(sessionId, app.id);
    const isOwner = app.ownerId === this.#userId;
    // The preview's access applies only where `previewAccess` grants one; otherwise the user's
    // real access does, so `previewAs` has no effect in a normal session.
    const access = previewAccess(call, session?.kind ?? null, app.spec, isOwner) ?? this.#accessTo(app);
    let result: unknown;
    try {
      // The service gets one object with short and long parameters merged, while a local run takes
      // the long ones as they are. A local caller who isn't signed in, such as a previewed guest,
      // is identified by the session instead of the device user.
      result = isCloudServedPlatformOp(operation)
        ? await this.#runInService(app, session?.id, operation, wholeParams(params, longParams))
        : await invokeOperation(operation, params, {
            ...this.#callerIn(app, session?.id, operation),
            ...(session && !access.signedIn && { viewer: { kind: 'guest', id: session.id } }),
            access,
            forwardsJson: true,
            longParams,
          });
    } catch (error) {
      throw toRouteError(error);
    }
    // Calls that a page makes by itself, for example with the origin `mount`, must not decide the
    // title. Only the short parameters are offered for naming.
    const mayName = session !== undefined && origin === 'user';
    const sessionRenamed = mayName ? await this.#nameSession(app, session.id, params) : null;
    // Serialized results are passed on as bytes, without being parsed here. `result` is null then,
    // so a reader must look at `resultJson` first.
    return result instanceof SerializedJson
      ? { result: null, resultJson: result.bytes, sessionRenamed }
      : { result, sessionRenamed };
  }

  /** Runs a tool call. Agents may only call read-only operations on their allow-list. */
  async runAgentToolCall({
    appId,
    sessionId,
    agentName,
    operation,
    params = {},
    allowed,
  }: AgentToolCallRequest): Promise<unknown> {
    const app = await this.#loadApp(appId);
    // Called only for its check that the session exists and belongs to the app.
    await this.#loadSession(sessionId, app.id);
    // The turn's list replaces the agent's. Since `??` falls back only on null or undefined, an
    // empty list stays in force and forbids everything. `ownField` keeps an agent name such as
    // `constructor` from matching an inherited property.
    const usable = allowed ?? ownField(app.spec.agents, agentName)?.allowedOperations;
    // An unknown agent, or one without a list, leaves `usable` undefined and is refused as well.
    if (!usable?.includes(operation)) {
      throw agentToolNotAllowed(`Operation '${operation}' is not in this agent's allowed operations`);
    }
    // Must come before the dispatch below: forwarded calls return early, so this is the only check
    // of their effect here.
    if (!isAgentSafeOperation(await resolveOperationForApp(app.ownerId, app.id, operation, { sessionId }))) {
      throw agentToolNotAllowed(`Operation '${operation}' can't be called by an agent — only read-only operations can`);
    }
    if (isCloudServedPlatformOp(operation)) return this.#runInService(app, sessionId, operation, params);

    // `tenantId` is split off because `execOp` takes it next to its context, whereas
    // `invokeOperation` expects it inside.
    const { tenantId, ...caller } = this.#callerIn(app, sessionId, operation);
    const context = { ...caller, access: this.#accessTo(app), agentCall: true };
    // The registry decides, not the name's prefix: a custom operation called `platform.sneaky`
    // isn't in it and goes on to the read-only run below.
    if (PLATFORM_BY_NAME.has(operation)) return invokeOperation(operation, params, { tenantId, ...context });
    const ctx = { ...context, userId: this.#userId };
    // The check above sees only the declared effect. `readOnly` also covers what the body calls,
    // so an operation that declares `read` and then inserts fails at the insert.
    return this.#controlPlane.execOp({ tenantId, appId, operationName: operation, params, readOnly: true, ctx });
  }

  async saveSessionState(sessionId: string, state: NewSessionState): Promise<void> {
    const { ownerId, appId } = await this.#loadSession(sessionId);
    try {
      // Only states that arrive as bytes are measured; an object is written directly whatever its
      // size. For example, 10,000,011 bytes go to an app task, 8,000,000 don't.
      const isVeryLong = state instanceof Uint8Array && state.length > MAX_STATE_BYTES;
      // Both ways take the same arguments, so `updateSessionState` needn't know which of them does
      // the writing.
      const write = (...args: Parameters<typeof writeSessionState>) =>
        isVeryLong
          ? runAppTask({ appId, collectionIds: [] }, 'writeSessionState', ...args)
          : writeSessionState(...args);
      await updateSessionState(ownerId, sessionId, state, write);
    } catch (error) {
      // Database errors are recognized first, so that a full disk reaches the page as 422 with the
      // code `disk_full`.
      throw toRouteError(asDatabaseError(error) ?? error);
    }
  }

  async uploadFile({ appId, name, mimeType, bytes }: FileUpload): Promise<StoredFile> {
    const { ownerId: tenantId } = await this.#loadApp(appId);
    try {
      // Has to precede `saveFile`, so that a refused upload leaves nothing behind.
      await assertStorageCapAllows(tenantId, bytes.byteLength);
    } catch (error) {
      // Only an exceeded cap becomes a 402 with its code; other errors are passed on unchanged.
      throw error instanceof StorageCapError ? new RouteError(error.message, 402, error.code) : error;
    }
    return saveFile({ tenantId, appId, name, mimeType, bytes });
  }

  /** The outcomes of the session's agent turns, local and remote, newest first. */
  async fetchInvokeOutcomes(sessionId: string): Promise<InvokeOutcome[]> {
    const { ownerId } = await this.#loadSession(sessionId);
    const logs = await listSessionLogs(ownerId, sessionId, MAX_LOGS);
    // Filtering comes before cutting, so other kinds of entries don't use up the 30 places.
    const local = logs.filter(({ kind }) => kind === 'agent.invocation').slice(0, MAX_OUTCOMES);
    const remote = await this.#cloud.agentOutcomes(sessionId).catch((error: unknown) => {
      // An empty list would make the page abandon an action chain that is waiting for an outcome.
      if (local.length === 0) throw error;
      // The local outcomes are still useful alone, so a failing service only shortens the list.
      return [];
    });
    // Sorting must come before the cut: of 30 remote and 2 local outcomes, the two oldest go,
    // wherever they came from. The sort is stable, so at equal times remote ones stay ahead of
    // local ones.
    return [...remote, ...local.map(toOutcome)].sort((a, b) => b.at - a.at).slice(0, MAX_OUTCOMES);
  }

  get #userId(): string {
    return this.#viewer.user.id;
  }

  /** No plan code: the service derives the plan from the device token. */
  get #payer(): MeterIdentity {
    return { owner: { kind: 'user', id: this.#userId }, sponsored: false, viewer: null, planCode: null };
  }

  async #loadApp(appId: string): Promise<LoadedApp> {
    const app = await loadAppForViewer(this.#viewer, appId, { draft: true });
    if (!app) throw new RouteError('App not found', 404);
    return app;
  }

  /**
   * Without an `appId` a session of any app will do, and callers then take the app from the
   * record. A session of another app gives the same error as a missing one.
   */
  async #loadSession(sessionId: string, appId?: string): Promise<SessionRecord> {
    const session = await loadSessionForViewer(this.#viewer, sessionId);
    if (!session || (appId !== undefined && session.appId !== appId)) throw new RouteError('Session not found', 404);
    return session;
  }

  #accessTo({ spec, ownerId }: LoadedApp): AccessContext {
    return rarezazAccess(spec, ownerId, this.#userId);
  }

  #callerIn({ ownerId, id: appId }: LoadedApp, sessionId: string | undefined, operation: string) {
    const viewer = { kind: 'user', id: this.#userId } as const;
    // Custom operations may call metered platform operations.
    const isCustom = !PLATFORM_BY_NAME.has(operation);
    // Spreading `false` adds nothing, so platform operations called directly carry no `meter` at
    // all.
    return { tenantId: ownerId, appId, sessionId, viewer, ...(isCustom && { meter: this.#payer }) };
  }

  async #runInService(
    { ownerId, id: appId }: LoadedApp,
    sessionId: string | undefined,
    operation: string,
    params: Params,
  ) {
    const scope = { tenantId: ownerId, appId, sessionId, userId: this.#userId };
    const answer = await this.#controlPlane.dispatchCloudServedOp(operation, params, scope);
    if (answer.ok) return answer.value;
    // Only an explicit `expected: false` gives 500. An answer that leaves the field out counts as
    // an expected failure and gives 422, as a lost connection does.
    throw new CloudError(answer.error, answer.expected === false ? 500 : 422, answer.code);
  }

  /** Returns the session's new name, if this call named it. */
  async #nameSession(app: LoadedApp, sessionId: string, fields: Params): Promise<string | null> {
    const { ownerId: tenantId, id: appId, spec } = app;
    const titleHint = spec.session?.titleHint;
    if (!titleHint) return null;
    try {
      // Asked before any request, so a session that takes no automatic name costs no further work.
      if (!(await sessionAcceptsAutoName(tenantId, sessionId))) return null;
      const context = { kind: 'fields', fields } as const;
      const request: SessionNamingRequest = { tenantId, appId, sessionId, ...this.#payer, titleHint, context };
      // Emits the event itself, because the caller may no longer be waiting when a name arrives.
      const requestName = async (changes: Partial<SessionNamingRequest> = {}) => {
        const { name } = await getControlPlane().nameSession({ ...request, ...changes });
        if (name !== null) this.emit('session-named', sessionId, name);
        return name;
      };
      // Without fields nothing is sent: only the app's own expression can name the session, whatever the service does.
      const ownName = await requestName({ context: { kind: 'fields', fields: {} } });
      // An empty text means that the call has none of the fields the title hint reads. The service
      // would have nothing to go on, so this returns the null it already has.
      if (ownName !== null || buildContextText(request) === '') return ownName;
      // Only this request goes through the namer. The app's own title is tried outside it and so
      // isn't held up by an earlier attempt that failed.
      return await this.#namer.name(sessionId, () => requestName());
    } catch {
      // Naming is optional and must not fail the operation that triggered it.
      return null;
    }
  }
}

const agentToolNotAllowed = (message: string): RouteError => new RouteError(message, 403, 'agent_tool_not_allowed');

/** Maps an operation's error to the status and code that pages see. */
function toRouteError(error: unknown): RouteError | CloudError {
  // These already carry their status and code, so mapping them again would lose both.
  if (error instanceof RouteError || error instanceof CloudError) return error;
  if (error instanceof OperationNotFoundError) return new RouteError(error.message, 404);
  if (error instanceof OperationParamsError) return new RouteError(error.message, 400);
  // `Error.isError` also accepts errors from another realm, which `instanceof Error` misses. A
  // thrown value that isn't an error leaves both fields undefined, and the fallback messages
  // apply.
  const { message, code } = Error.isError(error) ? (error as Error & { code?: unknown }) : {};
  // Anything but a platform failure is shown to the page with its own message. An app that throws
  // `Out of soil` with the code `no_soil` gives a 422 with both; a code that isn't a string is
  // dropped.
  if (classifyError(error) !== 'platform') {
    return new RouteError(message ?? 'Operation failed', 422, typeof code === 'string' ? code : undefined);
  }
  // The reply carries only the message, so the full error is kept in the log.
  console.error('[rarezaz/operation]', error);
  return new RouteError(message ?? 'Internal error', 500);
}

function toOutcome({ status, payload, createdAt }: SessionLog): InvokeOutcome {
  // The payload has no fixed shape, so a missing field or one that isn't text becomes null.
  const textAt = (name: string) => {
    const value = fieldAt(payload, name);
    return typeof value === 'string' ? value : null;
  };
  const errorCode = textAt('code');
  // `output` is included only for a successful turn marked as structured, and `errorCode` only if
  // there is one. Otherwise the keys are absent rather than null.
  return {
    invokeId: textAt('invokeId'),
    agentName: textAt('agentName'),
    status,
    ...(status === 'ok' && fieldAt(payload, 'structured') === true && { output: fieldAt(payload, 'output') }),
    ...(errorCode !== null && { errorCode }),
    at: createdAt.getTime(),
  };
}

/**
 * Derived from the function's result, so it follows any change to the log records.
 */
type SessionLog = Awaited<ReturnType<typeof listSessionLogs>>[number];
