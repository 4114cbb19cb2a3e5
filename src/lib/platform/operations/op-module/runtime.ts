// The source text of what is evaluated in every context before a body is. It is written as plain functions, so that it
// is checked like all other code; their texts are put together here. None of them may use anything from outside itself.
import { refuseLostFilter } from '#platform/dsl/lost-filter.ts';
import type { ContextFunctions, HostFunctions, SafeGlobals } from './boundary.ts';
import { installRuns } from './runs.ts';
import { makeStructuredClone } from './structured-clone.ts';
import { installTextCodecs } from './text-codecs.ts';
import { installTimers } from './timers.ts';
import { installUrls } from './urls.ts';
import { makeValueCodec } from './value-codec.ts';
import { installCrypto } from './web-crypto.ts';

/** Part of the key under which contexts are kept: a changed runtime never meets old ones. */
export const OP_MODULE_WRAPPER_VERSION = 'v3';

/** The host's functions, one by one: a list or record of them would itself be an object of the host. */
export type InstallRuntime = (
  callHost: HostFunctions['callHost'],
  finishRun: HostFunctions['finishRun'],
  startTimer: HostFunctions['startTimer'],
  stopTimer: HostFunctions['stopTimer'],
  startCrypto: HostFunctions['startCrypto'],
  dropKey: HostFunctions['dropKey'],
  compute: HostFunctions['compute'],
) => ContextFunctions;

const parts = {
  installRuns,
  installTimers,
  installTextCodecs,
  installUrls,
  installCrypto,
  makeStructuredClone,
  makeValueCodec,
  refuseLostFilter,
};

function installGlobals(own: typeof parts): InstallRuntime {
  function closeLeaks(): void {
    // Stacks are formatted by a function of the host, which can fail with an error of the host. Without a limit that is
    // a number the engine collects none.
    Object.defineProperty(Error, 'stackTraceLimit', { value: undefined, writable: false, configurable: false });
    Reflect.deleteProperty(globalThis, 'WebAssembly');
    // The engine's console keeps what it is given for a debugger that never comes. Bodies may go on calling it.
    const quiet = Object.fromEntries(Object.getOwnPropertyNames(console).map(name => [name, () => {}]));
    setGlobal('console', quiet);
    // The engine calls cleanups outside of any run: one that throws would end the process.
    const { prototype } = FinalizationRegistry;
    const { construct } = Reflect;
    const registry = function (cleanup: (held: unknown) => void): object {
      return construct(FinalizationRegistry, [contained(cleanup)], new.target);
    };
    registry.prototype = prototype;
    prototype.constructor = registry;
    setGlobal('FinalizationRegistry', registry);
  }

  function setGlobal(name: string, value: unknown): void {
    Object.defineProperty(globalThis, name, { value, writable: true, configurable: true });
  }

  /** What a callback throws has nobody to reach. */
  function contained<Args extends unknown[]>(act: (...args: Args) => unknown): (...args: Args) => void {
    return (...args) => {
      try {
        act(...args);
      } catch {}
    };
  }

  return (callHost, finishRun, startTimer, stopTimer, startCrypto, dropKey, compute) => {
    const { slice, indexOf } = String.prototype;
    const { apply } = Reflect;

    const ask = (name: string, first?: string, second?: string): string => {
      let answer: string;
      try {
        answer = compute(name, first, second);
      } catch {
        // Only a full stack gets here. The error is the host's: nobody may see it.
        throw new RangeError('Maximum call stack size exceeded');
      }
      if (answer[0] === '=') return apply(slice, answer, [1]);
      const colon = apply(indexOf, answer, [':']);
      const error = new Error(apply(slice, answer, [colon + 1]));
      error.name = apply(slice, answer, [1, colon]);
      throw error;
    };

    closeLeaks();
    const timers = own.installTimers(startTimer, stopTimer);
    const crypto = own.installCrypto(ask, startCrypto, dropKey, own.makeValueCodec);
    const globals: SafeGlobals = {
      ...timers.globals,
      ...crypto.globals,
      ...own.installTextCodecs(ask),
      ...own.installUrls(ask),
      structuredClone: own.makeStructuredClone(),
    };
    for (const [name, value] of Object.entries(globals)) setGlobal(name, value);
    const runs = own.installRuns(callHost, finishRun, own.refuseLostFilter);
    return {
      setBody: runs.setBody,
      startRun: contained(runs.startRun),
      answerCall: contained(runs.answerCall),
      fireTimer: contained(timers.fireTimer),
      settleCrypto: contained(crypto.settleCrypto),
    };
  };
}

/** Taken from the context before the body can put something else in their place. */
const CAPTURED =
  'Array, ArrayBuffer, BigInt, Boolean, DataView, Date, Error, FinalizationRegistry, JSON, Map, Number, Object, ' +
  'Promise, Proxy, RangeError, Reflect, RegExp, Set, String, Symbol, TypeError, Uint8Array, WeakMap, WeakRef, WeakSet';

/** Evaluates to an `InstallRuntime`. */
export const OP_MODULE_RUNTIME_SOURCE = `(() => {
'use strict';
const { ${CAPTURED} } = globalThis;
return (${installGlobals})({${Object.entries(parts).map(([name, part]) => `\n${name}: ${part}`)}});
})()`;
