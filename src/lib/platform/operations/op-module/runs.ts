import type { refuseLostFilter } from '#platform/dsl/lost-filter.ts';
import type { ContextFunctions, HostFunctions } from './boundary.ts';

type HostMethod = (params?: unknown) => Promise<unknown>;
type Envelope = { ok: boolean; value?: unknown; error?: string; code?: string; expected?: boolean };

/** Runs the body: builds its `ctx`, turns its host calls into messages and its outcome into an envelope. */
export function installRuns(
  callHost: HostFunctions['callHost'],
  finishRun: HostFunctions['finishRun'],
  refuse: typeof refuseLostFilter,
): Pick<ContextFunctions, 'setBody' | 'startRun' | 'answerCall' | 'endRun'> {
  const { parse, stringify } = JSON;
  const { defineProperty } = Object;
  const EXPECTED = Symbol.for('kivo.expectedError');
  const runs: Record<number, Record<number, (envelope: Envelope) => void>> = Object.create(null);
  let body: unknown;
  let callCount = 0;

  function hostError({ error, code, expected }: Envelope): Error {
    const failure = new Error(error) as Error & { code?: string };
    if (code) failure.code = code;
    if (expected === true) defineProperty(failure, EXPECTED, { __proto__: null, value: true } as PropertyDescriptor);
    return failure;
  }

  function buildCtx(run: number, scope: object) {
    const call = (method: string, params: unknown) =>
      new Promise<unknown>((resolve, reject) => {
        const sent = stringify(params) as string | undefined;
        const waiting = runs[run];
        // The run has ended, so this call never settles.
        if (!waiting) return;
        const id = ++callCount;
        waiting[id] = envelope => (envelope.ok ? resolve(envelope.value) : reject(hostError(envelope)));
        try {
          callHost(run, id, method, sent);
        } catch {
          throw new Error('The call could not be made.');
        }
      });
    const platform =
      (method: string): HostMethod =>
      async params => {
        const error = refuse(method, params, true);
        if (error) throw hostError({ ok: false, error, code: 'invalid_params', expected: true });
        return call(method, params);
      };
    return {
      db: {
        query: platform('platform.db.query'),
        insert: platform('platform.db.insert'),
        update: platform('platform.db.update'),
        delete: platform('platform.db.delete'),
        increment: platform('platform.db.increment'),
      },
      files: { parseExcel: platform('platform.file.parseExcel') },
      operations: new Proxy({} as Record<string, HostMethod>, {
        get(_, name) {
          // `await ctx.operations` must not treat the proxy as a thenable.
          if (typeof name !== 'string' || name === 'then') return undefined;
          if (name.startsWith('platform.')) return platform(name);
          return (params: unknown) => call('app.execOp', { operationName: name, params });
        },
      }),
      ...scope,
    };
  }

  /** Builds the envelope for any thrown value. Reading the value can itself throw (getters, proxies). */
  function failureOf(thrown: unknown): string {
    try {
      const { message, code, [EXPECTED]: expected } = Object(thrown);
      return stringify({
        ok: false,
        error: String(message ?? thrown),
        code: typeof code === 'string' ? code : undefined,
        expected: expected === true || undefined,
      });
    } catch {
      return '{"ok":false,"error":"The operation failed without a readable error."}';
    }
  }

  async function runOp(run: number, params: string | undefined, scope: string): Promise<string> {
    try {
      if (typeof body !== 'function') throw new Error('op body must evaluate to an async function expression');
      const result = await body(params === undefined ? undefined : parse(params), buildCtx(run, parse(scope)));
      const value = stringify(result);
      return value === undefined ? '{"ok":true}' : `{"ok":true,"value":${value}}`;
    } catch (thrown) {
      return failureOf(thrown);
    }
  }

  return {
    setBody(value) {
      body = value;
    },
    async startRun(run, params, scope) {
      runs[run] = Object.create(null);
      finishRun(run, await runOp(run, params, scope));
    },
    answerCall(run, call, envelope) {
      const waiting = runs[run];
      const settle = waiting?.[call];
      if (!settle) return;
      delete waiting[call];
      settle(parse(envelope));
    },
    endRun(run) {
      delete runs[run];
    },
  };
}
