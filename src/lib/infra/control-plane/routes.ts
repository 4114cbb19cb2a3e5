// The control plane's protocol, one row per method. Both the HTTP client and the desktop's fallbacks for unsupported
// methods are generated from this table.
import { fieldAt } from '#base/records.ts';
import type { ControlPlane, Delivery } from '#platform/operations/control-plane.ts';

export const CONTROL_BASE_PATH = '/__control/v1';
export const CONTROL_TOKEN_HEADER = 'x-kivo-control-token';

export interface ControlRoute {
  readonly route: string;
  readonly method: keyof ControlPlane;
  /** The request body's field names, in argument order. If absent, the first argument is the body. */
  readonly body?: readonly string[];
  /** Extracts the return value from the response. If absent, the whole response is returned. */
  readonly extract?: (response: unknown) => unknown;
  /** The response is a stream of frames. */
  readonly stream?: true;
  /** The result on a desktop, where such turns never run. If absent, the desktop refuses the call. */
  readonly onDesktop?: () => unknown;
}

const member = (name: string) => (response: unknown) => fieldAt(response, name);
const noop = () => undefined;
const no = () => false;

function delivery(response: unknown): Delivery {
  if (fieldAt(response, 'delivered') === true) return { delivered: true };
  return { delivered: false, reason: (fieldAt(response, 'reason') as string | undefined) ?? 'no_turn' };
}
const undelivered = () => delivery({});

const app = ['tenantId', 'appId'];
const session = [...app, 'sessionId'];
const skillSession = ['tenantId', 'skillId', 'sessionId'];

export const CONTROL_ROUTES = {
  opExec: { route: '/op/exec', method: 'execOp', extract: member('value') },
  agentStart: { route: '/agent/start', method: 'startAgentInvoke', body: ['params'] },
  agentSubscribe: {
    route: '/agent/subscribe',
    method: 'subscribeAgentInvoke',
    body: [...session, 'agentName', 'fromSeq'],
    stream: true,
  },
  agentStatus: {
    route: '/agent/status',
    method: 'agentInvokeStatus',
    body: session,
    extract: member('inFlight'),
    onDesktop: () => [],
  },
  agentCancel: {
    route: '/agent/cancel',
    method: 'cancelAgent',
    body: ['appId', 'sessionId', 'agentName'],
    extract: noop,
    onDesktop: noop,
  },
  agentToolResult: {
    route: '/agent/tool-result',
    method: 'answerAgentToolCall',
    body: [...app, 'params'],
    extract: delivery,
    onDesktop: undelivered,
  },
  agentStop: { route: '/agent/stop', method: 'stopAgent', body: ['appId'], extract: noop, onDesktop: noop },
  agentsStopAll: { route: '/agents/stop-all', method: 'stopAllAgents', body: [], extract: noop, onDesktop: noop },
  buildStatus: {
    route: '/build-status',
    method: 'getBuildStatus',
    body: app,
    onDesktop: () => ({ state: 'ready', driver: LOCAL_DRIVER_KIND }),
  },
  builderStart: { route: '/builder/start', method: 'startBuilderTurn', body: ['params'] },
  builderSubscribe: {
    route: '/builder/subscribe',
    method: 'subscribeBuilderTurn',
    body: [...session, 'fromSeq'],
    stream: true,
  },
  builderIsLive: {
    route: '/builder/is-live',
    method: 'builderTurnIsLive',
    body: session,
    extract: member('live'),
    onDesktop: no,
  },
  builderAnswer: {
    route: '/builder/answer',
    method: 'answerBuilderQuestion',
    body: [...session, 'questionId', 'answers'],
    extract: member('ok'),
    onDesktop: no,
  },
  builderStop: { route: '/builder/stop', method: 'stopBuilder', body: ['appId'], extract: noop, onDesktop: noop },
  skillBuilderStart: { route: '/skill-builder/start', method: 'startSkillBuilderTurn', body: ['params'] },
  skillBuilderSubscribe: {
    route: '/skill-builder/subscribe',
    method: 'subscribeSkillBuilderTurn',
    body: [...skillSession, 'fromSeq'],
    stream: true,
  },
  skillBuilderIsLive: {
    route: '/skill-builder/is-live',
    method: 'skillBuilderTurnIsLive',
    body: skillSession,
    extract: member('live'),
    onDesktop: no,
  },
  skillBuilderAnswer: {
    route: '/skill-builder/answer',
    method: 'answerSkillBuilderQuestion',
    body: [...skillSession, 'questionId', 'answers'],
    extract: member('ok'),
    onDesktop: no,
  },
  skillBuilderStop: {
    route: '/skill-builder/stop',
    method: 'stopSkillBuilder',
    body: ['skillId'],
    extract: noop,
    onDesktop: noop,
  },
  ulvoStart: { route: '/ulvo/start', method: 'startUlvoRun', body: ['params'] },
  ulvoSubscribe: {
    route: '/ulvo/subscribe',
    method: 'subscribeUlvoRun',
    body: [...session, 'fromSeq'],
    stream: true,
  },
  ulvoIsLive: {
    route: '/ulvo/is-live',
    method: 'ulvoRunIsLive',
    body: session,
    extract: member('live'),
    onDesktop: no,
  },
  ulvoRespond: {
    route: '/ulvo/respond',
    method: 'respondToUlvoRun',
    body: [...app, 'params'],
    extract: delivery,
    onDesktop: undelivered,
  },
  ulvoStop: { route: '/ulvo/stop', method: 'stopUlvo', body: ['appId'], extract: noop, onDesktop: noop },
  sessionName: { route: '/session/name', method: 'nameSession' },
  scheduledRunNow: { route: '/scheduled/run-now', method: 'runScheduledTaskNow' },
} as const satisfies Record<string, ControlRoute>;

/** The build driver that a desktop reports. */
export const LOCAL_DRIVER_KIND = 'local';

type Routed = (typeof CONTROL_ROUTES)[keyof typeof CONTROL_ROUTES]['method'];

/** `never` if the table misses a method, which makes that a compile error. */
type Complete = [keyof ControlPlane] extends [Routed] ? new () => ControlPlane : never;

/** A class whose every method passes its route and arguments to `handle`. */
export function routedClass<Self>(
  handle: (self: Self, route: ControlRoute, args: readonly unknown[]) => unknown,
): Complete {
  class Routes {}
  for (const route of Object.values(CONTROL_ROUTES)) {
    Object.defineProperty(Routes.prototype, route.method, {
      value(this: Self, ...args: unknown[]) {
        return handle(this, route, args);
      },
      writable: true,
      configurable: true,
    });
  }
  return Routes as unknown as Complete;
}
