/**
 * Messages between the host and the runner process. A body's inputs and outputs travel as JSON strings, so the host can
 * check their size before parsing, and the runner only parses them inside the body's context.
 */
export type Json = string;

export type HostMessage =
  | {
      readonly t: 'run';
      readonly id: string;
      readonly opName: string;
      readonly appId: string;
      readonly body: string;
      readonly codeHash: string;
      /** Absent when the operation is called without parameters. */
      readonly params?: Json | undefined;
      readonly scope: Json;
      /** The longest JSON string that the run may send to the host. */
      readonly maxTextLength: number;
    }
  | { readonly t: 'dispatch-result'; readonly callId: string; readonly envelope: Json };

export type RunnerMessage =
  /** Sent once, when the runner is listening. */
  | { readonly t: 'ready' }
  | {
      readonly t: 'dispatch';
      /** The run's id. */
      readonly id: string;
      readonly callId: string;
      readonly method: string;
      readonly params?: Json | undefined;
    }
  | { readonly t: 'done'; readonly id: string; readonly envelope: Json; readonly hasLateCalls: boolean }
  /** Follows a "done" with late calls, which the body didn't await: none is left. */
  | { readonly t: 'end'; readonly id: string };

export type OpRunnerMessage = HostMessage | RunnerMessage;
