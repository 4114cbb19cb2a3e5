/**
 * Only strings, numbers and booleans cross between the host's realm and a body's context. Any host object, function or
 * error would give the body the whole process, via `value.constructor.constructor('…')`.
 */
export interface HostFunctions {
  /** Forwards a body's call to the host. */
  readonly callHost: (run: number, call: number, method: string, params: string | undefined) => void;
  readonly finishRun: (run: number, envelope: string) => void;
  readonly startTimer: (timer: number, milliseconds: number, repeat: boolean) => void;
  readonly stopTimer: (timer: number) => void;
  readonly startCrypto: (task: number, method: string, args: string) => void;
  readonly dropKey: (key: number) => void;
  /** Synchronous. Returns `=<result>` or `!<error name>:<message>`. */
  readonly compute: (name: string, first?: string, second?: string) => string;
}

/** Calls `compute` and rethrows its errors as errors of the context's realm. */
export type CallSync = (name: string, first?: string, second?: string) => string;

/** The functions the host may call inside the context. They never throw or return a value. */
export interface ContextFunctions {
  /** Receives the value of the evaluated body source. Called before any run. */
  readonly setBody: (value: unknown) => void;
  readonly startRun: (run: number, params: string | undefined, scope: string) => void;
  readonly answerCall: (run: number, call: number, envelope: string) => void;
  /** From now on, the run's calls are ignored. */
  readonly endRun: (run: number) => void;
  readonly fireTimer: (timer: number) => void;
  readonly settleCrypto: (task: number, ok: boolean, text: string) => void;
}

/** The web globals available to a body in addition to the language built-ins. */
export const SAFE_GLOBALS = [
  'setTimeout',
  'clearTimeout',
  'setInterval',
  'clearInterval',
  'queueMicrotask',
  'structuredClone',
  'TextEncoder',
  'TextDecoder',
  'URL',
  'URLSearchParams',
  'atob',
  'btoa',
  'crypto',
] as const;
export type SafeGlobals = Record<(typeof SAFE_GLOBALS)[number], unknown>;
