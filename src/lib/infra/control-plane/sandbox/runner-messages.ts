/**
 * The messages between the host and the runner process. What a body makes or is given travels as JSON text (`Json`), so
 * that the host can bound it before parsing it, and the runner never builds it outside the body's own context.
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
      /** Absent when the operation is called without any. */
      readonly params?: Json | undefined;
      readonly scope: Json;
    }
  | { readonly t: 'dispatch-result'; readonly callId: string; readonly envelope: Json };

export type RunnerMessage =
  /** Sent once, when the runner takes messages. */
  | { readonly t: 'ready' }
  /** Sent before anything of the run happens. */
  | { readonly t: 'started'; readonly id: string }
  | {
      readonly t: 'dispatch';
      /** The run's id. */
      readonly id: string;
      readonly callId: string;
      readonly method: string;
      readonly params?: Json | undefined;
    }
  | { readonly t: 'done'; readonly id: string; readonly envelope: Json };

export type OpRunnerMessage = HostMessage | RunnerMessage;
