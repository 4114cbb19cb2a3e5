// Agents run in the service, but app data is local, so their streams carry tool calls for this device to run. Both the
// service and the device check what an agent may call.
import { fieldAt } from '#base/records.ts';
import type { AgentInvokeRequest, AgentStreamItem } from '#platform/runtime/transport/transport.ts';
import { inBackground } from '../background.ts';
import type { DeviceToolAnswer } from '../cloud/endpoints.ts';
import type { DeviceAgentInvoke } from '../cloud/stream-endpoints.ts';
import type { AgentToolCallRequest } from '../runtime/runtime-api.ts';

export interface AgentBridgeDeps {
  readonly sessionKind: (sessionId: string) => Promise<string | null>;
  readonly installedVersion: (appId: string) => string | null | undefined;
  readonly runToolCall: (call: AgentToolCallRequest) => Promise<unknown>;
  readonly answer: (answer: DeviceToolAnswer) => Promise<unknown>;
  /** Resolves to whether the session was renamed. */
  readonly renameLocalSession: (sessionId: string, name: string) => Promise<boolean>;
  readonly warn: (message: string, error: unknown) => void;
}

/** The turn that an event belongs to. */
export interface AgentScope {
  readonly appId: string;
  readonly sessionId: string;
  readonly agentName: string;
  /** The turn's own allow-list of operations. */
  readonly allowed?: readonly string[] | undefined;
}

export const DEVICE_TOOL_RESULT_MAX_BYTES = 1_000_000;
const ERROR_MAX_CHARS = 2000;
const HANDLED_CAP = 512;

type ToolCall = Pick<AgentToolCallRequest, 'operation' | 'params'> & { readonly callId: string };
type Outcome = { ok: true; value: unknown } | { ok: false; error: string; code: string };

export class AgentBridge {
  readonly #deps: AgentBridgeDeps;
  /** Ids of handled calls, oldest first. Deduplicates the calls that a reattached stream replays. */
  readonly #handled = new Set<string>();

  constructor(deps: AgentBridgeDeps) {
    this.#deps = deps;
  }

  /** Adds the tool-relay flag and the locally installed app version to a request. */
  async prepareInvoke(request: AgentInvokeRequest): Promise<DeviceAgentInvoke> {
    let specRef: string | undefined;
    try {
      specRef = await this.specRef(request.appId, request.sessionId);
    } catch (error) {
      this.#deps.warn('[agent-bridge] specRef lookup failed', error);
    }
    return { ...request, device: { toolRelay: true, ...(specRef !== undefined && { specRef }) } };
  }

  async specRef(appId: string, sessionId: string): Promise<string | undefined> {
    if ((await this.#deps.sessionKind(sessionId)) === 'preview') return 'draft';
    const versionId = this.#deps.installedVersion(appId);
    return versionId?.startsWith('draft:') ? 'draft' : versionId || undefined;
  }

  /** Handles events meant for the host. Returns true if the event must not be forwarded to the page. */
  async intercept(scope: AgentScope, { ev }: AgentStreamItem): Promise<boolean> {
    const type: string = ev.type;
    if (type === 'device-tool-call') {
      inBackground('agent-bridge', this.#handle(scope, ev as unknown as ToolCall));
      return true;
    }
    if (type !== 'session-renamed') return false;
    try {
      return !(await this.#deps.renameLocalSession(scope.sessionId, String(fieldAt(ev, 'name') ?? '')));
    } catch (error) {
      this.#deps.warn('[agent-bridge] local rename failed', error);
      return false;
    }
  }

  async #handle({ allowed, ...turn }: AgentScope, { callId, operation, params }: ToolCall): Promise<void> {
    if (this.#handled.has(callId)) return;
    this.#handled.add(callId);
    const [oldest] = this.#handled;
    if (this.#handled.size > HANDLED_CAP && oldest !== undefined) this.#handled.delete(oldest);

    const outcome = await this.#run({ ...turn, operation, params, allowed });
    try {
      await this.#deps.answer({ ...turn, callId, ...outcome });
    } catch (error) {
      // Allow a retry: the service resends unanswered calls.
      this.#handled.delete(callId);
      this.#deps.warn('[agent-bridge] tool-result delivery failed', error);
    }
  }

  async #run(call: AgentToolCallRequest): Promise<Outcome> {
    try {
      const value = (await this.#deps.runToolCall(call)) ?? null;
      const bytes = Buffer.byteLength(JSON.stringify(value));
      if (bytes <= DEVICE_TOOL_RESULT_MAX_BYTES) return { ok: true, value };
      const size = `${Math.round(bytes / 1024)} KB`;
      const advice = 'Ask for less — filter, page, or summarize.';
      return {
        ok: false,
        error: `The operation returned too much data (${size}) to hand to the agent. ${advice}`,
        code: 'result_too_large',
      };
    } catch (thrown) {
      const { message, code } = (thrown ?? {}) as { message?: unknown; code?: unknown };
      const error = String(Error.isError(thrown) ? message : thrown).slice(0, ERROR_MAX_CHARS);
      return {
        ok: false,
        error: error || "The operation failed on the user's device.",
        code: typeof code === 'string' && code !== '' ? code : 'device_tool_error',
      };
    }
  }
}
