/** Runs apps' own operations and long AI turns, in this process or remotely. */
import type { SessionNamingRequest } from '#modules/apps/sessions/naming/types.ts';
import type { AgentInvokeParams } from './agent-invoke.ts';
import type { OpExecRequest } from './op-exec.ts';

export interface ControlPlane {
  /**
   * Returns the operation's result. Throws app errors for bugs in the app's code, expected errors for the caller's.
   */
  execOp(request: OpExecRequest): Promise<unknown>;
  runScheduledTaskNow(request: ScheduledTaskRef): Promise<ScheduledRunResult>;

  startAgentInvoke(params: AgentInvokeParams): Promise<unknown>;
  /** Replays the turn's frames after position `fromSeq` (-1: all), then follows it live. */
  subscribeAgentInvoke(
    tenantId: string,
    appId: string,
    sessionId: string,
    agentName: string,
    fromSeq: number,
  ): FrameStream<AgentFrame>;
  agentInvokeStatus(tenantId: string, appId: string, sessionId: string): Promise<unknown[]>;
  cancelAgent(appId: string, sessionId: string, agentName: string): Promise<void>;
  /** Delivers the device's result for a tool call that a live turn is waiting on. */
  answerAgentToolCall(tenantId: string, appId: string, params: TurnParams): Promise<Delivery>;
  stopAgent(appId: string): Promise<void>;
  stopAllAgents(): Promise<void>;

  getBuildStatus(tenantId: string, appId: string): Promise<BuildStatus>;
  startBuilderTurn(params: TurnParams): Promise<unknown>;
  subscribeBuilderTurn(tenantId: string, appId: string, sessionId: string, fromSeq: number): FrameStream;
  builderTurnIsLive(tenantId: string, appId: string, sessionId: string): Promise<boolean>;
  answerBuilderQuestion(
    tenantId: string,
    appId: string,
    sessionId: string,
    questionId: string,
    answers: unknown,
  ): Promise<boolean>;
  stopBuilder(appId: string): Promise<void>;

  startUlvoRun(params: TurnParams): Promise<unknown>;
  subscribeUlvoRun(tenantId: string, appId: string, sessionId: string, fromSeq: number): FrameStream;
  ulvoRunIsLive(tenantId: string, appId: string, sessionId: string): Promise<boolean>;
  respondToUlvoRun(tenantId: string, appId: string, params: TurnParams): Promise<Delivery>;
  stopUlvo(appId: string): Promise<void>;

  startSkillBuilderTurn(params: TurnParams): Promise<unknown>;
  subscribeSkillBuilderTurn(tenantId: string, skillId: string, sessionId: string, fromSeq: number): FrameStream;
  skillBuilderTurnIsLive(tenantId: string, skillId: string, sessionId: string): Promise<boolean>;
  answerSkillBuilderQuestion(
    tenantId: string,
    skillId: string,
    sessionId: string,
    questionId: string,
    answers: unknown,
  ): Promise<boolean>;
  stopSkillBuilder(skillId: string): Promise<void>;

  /** Returns the session's new name, or null if it is unchanged. */
  nameSession(request: SessionNamingRequest): Promise<{ name: string | null }>;
}

/** Turn parameters that only the service interprets. */
export type TurnParams = Readonly<Record<string, unknown>>;
export type Frame = Readonly<Record<string, unknown>>;
export type FrameStream<F extends Frame = Frame> = AsyncIterable<F>;
export type AgentFrame = Frame & { readonly event?: Readonly<Record<string, unknown>> };

/** "no_turn": no live turn was waiting for the answer. */
export type Delivery = { readonly delivered: true } | { readonly delivered: false; readonly reason: string };

export interface BuildStatus {
  readonly state: string;
  readonly driver: string;
}

export interface ScheduledTaskRef {
  readonly taskId: string;
  readonly tenantId: string;
  readonly appId: string;
}

export type ScheduledRunResult =
  | { readonly started: true; readonly status: string; readonly error: string | null }
  | { readonly started: false; readonly reason: string };
