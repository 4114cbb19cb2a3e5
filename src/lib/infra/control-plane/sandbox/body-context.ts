import { constants, createContext, Script } from 'node:vm';
import { buildOpFunctionSource } from '#platform/operations/op-module/body-source.ts';
import type { ContextFunctions, HostFunctions } from '#platform/operations/op-module/boundary.ts';
import { type InstallRuntime, OP_MODULE_RUNTIME_SOURCE } from '#platform/operations/op-module/runtime.ts';
import { makeValueCodec } from '#platform/operations/op-module/value-codec.ts';
import type { Json } from './runner-messages.ts';
import { callSubtle, makeAnswers } from './sandbox-answers.ts';

/** Limit on evaluating a body's text, which only makes its function. */
export const SYNC_TIMEOUT_MS = 5000;

/** What the host hears from the body of a context. Runs and calls are numbers that the host and the context share. */
export interface BodyListener {
  onCall(run: number, call: number, method: string, params: Json | undefined): void;
  onDone(run: number, envelope: Json): void;
}

export type BodyContext = Pick<ContextFunctions, 'startRun' | 'answerCall'>;

type Primitive = string | number | boolean | undefined;
const isPrimitive = (value: unknown) => typeof value !== 'function' && (typeof value !== 'object' || value === null);

const settled = Promise.resolve();

/**
 * A function that the context may call. It only takes note: the work is done on an empty stack, so that a body that
 * calls it with a full one can't break off the host's work in the middle.
 */
function noted<Args extends readonly Primitive[]>(act: (...args: Args) => void): (...args: Args) => void {
  return (...args) => {
    if (args.every(isPrimitive)) void settled.then(() => act(...args));
  };
}

const runtime = new Script(OP_MODULE_RUNTIME_SOURCE, { filename: 'kivo-op-runtime' });

/** Makes the context of one body: a realm of its own that holds the language's built-ins and the allowed globals. */
export function createBodyContext(body: string, name: string, listener: BodyListener): BodyContext {
  // An ordinary global object of the new realm. A record handed in would be an object of this one.
  const context = createContext(constants.DONT_CONTEXTIFY, { codeGeneration: { strings: false, wasm: false } });
  const install = runtime.runInContext(context) as InstallRuntime;
  const timers = new Map<number, NodeJS.Timeout>();
  const answers = makeAnswers();
  const crypto = makeCrypto((task, ok, text) => own.settleCrypto(task, ok, text));

  const own: ContextFunctions = install(
    noted((run, call, method, params) => listener.onCall(run, call, method, params)),
    noted((run, envelope) => listener.onDone(run, envelope)),
    noted((timer, milliseconds, repeat) => {
      const fire = () => {
        if (!repeat) timers.delete(timer);
        own.fireTimer(timer);
      };
      timers.set(timer, repeat ? setInterval(fire, milliseconds) : setTimeout(fire, milliseconds));
    }),
    noted(timer => {
      clearTimeout(timers.get(timer));
      timers.delete(timer);
    }),
    noted(crypto.start),
    noted(crypto.drop),
    (question, first = '', second) => {
      try {
        if (!isPrimitive(first) || !isPrimitive(second)) throw new TypeError('Only texts can be asked about');
        return `=${answers[question]?.(first, second)}`;
      } catch (error) {
        const { name, message } = error as Error;
        return `!${name}:${message}`;
      }
    },
  );

  const script = new Script(buildOpFunctionSource(body), { filename: `kivo-op:${name}` });
  // `displayErrors` would write a stack into whatever the text throws.
  own.setBody(script.runInContext(context, { timeout: SYNC_TIMEOUT_MS, displayErrors: false }));
  return own;
}

function makeCrypto(settle: ContextFunctions['settleCrypto']): {
  start: HostFunctions['startCrypto'];
  drop: HostFunctions['dropKey'];
} {
  const keys = new Map<number, CryptoKey>();
  let keyCount = 0;
  const codec = makeValueCodec(
    (value): value is CryptoKey => value instanceof CryptoKey,
    key => {
      const id = ++keyCount;
      keys.set(id, key);
      const { type, extractable, algorithm, usages } = key;
      return { id, type, extractable, algorithm, usages };
    },
    id => keys.get(id as number) as CryptoKey,
  );
  return {
    async start(task, method, args) {
      try {
        settle(task, true, codec.write(await callSubtle(method, codec.read(args) as unknown[])));
      } catch (error) {
        const { name, message } = error as Error;
        settle(task, false, JSON.stringify({ name, message }));
      }
    },
    drop: key => void keys.delete(key),
  };
}
