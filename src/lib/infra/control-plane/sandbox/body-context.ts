import { constants, createContext, Script } from 'node:vm';
import { buildOpFunctionSource } from '#platform/operations/op-module/body-source.ts';
import type { ContextFunctions, HostFunctions } from '#platform/operations/op-module/boundary.ts';
import { type InstallRuntime, OP_MODULE_RUNTIME_SOURCE } from '#platform/operations/op-module/context-script.ts';
import { makeValueCodec } from '#platform/operations/op-module/value-codec.ts';
import type { Json } from './runner-messages.ts';
import { callSubtle, createSyncFunctions } from './sync-functions.ts';

/** Timeout for evaluating a body's source, which only creates its function. */
export const SYNC_TIMEOUT_MS = 5000;

/** Events from a body's context. Runs and calls are identified by numbers. */
export interface BodyListener {
  onCall(run: number, call: number, method: string, params: Json | undefined): void;
  onDone(run: number, envelope: Json): void;
}

export type BodyContext = Pick<ContextFunctions, 'startRun' | 'answerCall' | 'endRun'>;

type Primitive = string | number | boolean | undefined;
const isPrimitive = (value: unknown) => typeof value !== 'function' && (typeof value !== 'object' || value === null);

const settled = Promise.resolve();

/**
 * Wraps a host function for the context to call. The work is deferred to a microtask, so that a body calling it with a
 * nearly full stack can't make it overflow halfway through.
 */
function deferred<Args extends readonly Primitive[]>(callback: (...args: Args) => void): (...args: Args) => void {
  return (...args) => {
    if (args.every(isPrimitive)) void settled.then(() => callback(...args));
  };
}

const runtime = new Script(OP_MODULE_RUNTIME_SOURCE, { filename: 'kivo-op-runtime' });

/** Creates a body's context: a separate realm with the language built-ins and the allowed globals. */
export function createBodyContext(body: string, name: string, listener: BodyListener): BodyContext {
  // DONT_CONTEXTIFY gives an ordinary global object. A sandbox object passed in would belong to the host's realm.
  const context = createContext(constants.DONT_CONTEXTIFY, { codeGeneration: { strings: false, wasm: false } });
  const install = runtime.runInContext(context) as InstallRuntime;
  const timers = new Map<number, NodeJS.Timeout>();
  const syncFunctions = createSyncFunctions();
  const crypto = makeCrypto((task, ok, text) => contextFunctions.settleCrypto(task, ok, text));

  const contextFunctions: ContextFunctions = install(
    deferred((run, call, method, params) => listener.onCall(run, call, method, params)),
    deferred((run, envelope) => listener.onDone(run, envelope)),
    deferred((timer, milliseconds, repeat) => {
      const fire = () => {
        if (!repeat) timers.delete(timer);
        contextFunctions.fireTimer(timer);
      };
      timers.set(timer, repeat ? setInterval(fire, milliseconds) : setTimeout(fire, milliseconds));
    }),
    deferred(timer => {
      clearTimeout(timers.get(timer));
      timers.delete(timer);
    }),
    deferred(crypto.start),
    deferred(crypto.drop),
    (functionName, first = '', second) => {
      try {
        if (!isPrimitive(first) || !isPrimitive(second)) throw new TypeError('Only texts can be asked about');
        return `=${syncFunctions[functionName]?.(first, second)}`;
      } catch (error) {
        const { name, message } = error as Error;
        return `!${name}:${message}`;
      }
    },
  );

  const script = new Script(buildOpFunctionSource(body), { filename: `kivo-op:${name}` });
  // `displayErrors` would write a stack trace onto whatever the script throws.
  contextFunctions.setBody(script.runInContext(context, { timeout: SYNC_TIMEOUT_MS, displayErrors: false }));
  return contextFunctions;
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
