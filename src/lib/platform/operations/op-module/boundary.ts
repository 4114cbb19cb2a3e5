/**
 * What crosses between the host's realm and the context of a body: texts, numbers and booleans, nothing else. One
 * object, function or error of the host in a body's hands would be a way to the whole process, since its constructor's
 * constructor makes code there.
 */
export interface HostFunctions {
  /** A body calls the host. */
  readonly callHost: (run: number, call: number, method: string, params: string | undefined) => void;
  readonly finishRun: (run: number, envelope: string) => void;
  readonly startTimer: (timer: number, milliseconds: number, repeat: boolean) => void;
  readonly stopTimer: (timer: number) => void;
  readonly startCrypto: (task: number, method: string, args: string) => void;
  readonly dropKey: (key: number) => void;
  /** Answers at once: "=" and the result, or "!", the error's name, ":" and its message. */
  readonly compute: (name: string, first?: string, second?: string) => string;
}

/** A question that the host answers at once. Its failures are thrown as errors of the context's own. */
export type Ask = (name: string, first?: string, second?: string) => string;

/** What the host may call inside the context. None of it throws or answers anything. */
export interface ContextFunctions {
  /** Takes the value that the body's text evaluated to, before any run. */
  readonly setBody: (value: unknown) => void;
  readonly startRun: (run: number, params: string | undefined, scope: string) => void;
  readonly answerCall: (run: number, call: number, envelope: string) => void;
  readonly fireTimer: (timer: number) => void;
  readonly settleCrypto: (task: number, ok: boolean, text: string) => void;
}

/** The other standard functions that a body finds beside the language's own. */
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
