import { LocalControlPlane } from '#infra/control-plane/local/local-control-plane.ts';
import type { AgentInvokeParams } from '#platform/operations/agent-invoke.ts';

type AgentEvent = Readonly<Record<string, unknown>>;

/** The real local control plane, plus the agent turns that only the service runs. Every turn plays `events`. */
export class AgentControlPlane extends LocalControlPlane {
  readonly started: AgentInvokeParams[] = [];
  /** An error among them is thrown by the stream. */
  events: readonly (AgentEvent | Error)[] = [{ type: 'done' }];
  startError: Error | undefined;

  override async startAgentInvoke(params: AgentInvokeParams): Promise<void> {
    if (this.startError) throw this.startError;
    this.started.push(params);
  }

  override async *subscribeAgentInvoke() {
    for (const event of this.events) {
      if (event instanceof Error) throw event;
      yield { event };
    }
  }
}
