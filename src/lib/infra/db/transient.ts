// D1 calls occasionally fail for transient reasons. They are retried at most twice.
import { collectMessage } from '../errors.ts';
import type { D1Binding, D1Statement } from './d1-binding.ts';

const MAX_ATTEMPTS = 3;
const BASE_DELAY_MS = 25;
const JITTER_MS = 15;

const TRANSIENT_PATTERNS = [
  'internal error',
  'failed to parse body as json',
  'network connection lost',
  'storage caused object to be reset',
  'reset because its code was updated',
  'connection was lost',
  'too many api requests',
  'service is overloaded',
  'overloaded',
  'please try again',
];

export function isTransientD1Error(failure: unknown): boolean {
  const message = collectMessage(failure).toLowerCase();
  return TRANSIENT_PATTERNS.some(pattern => message.includes(pattern));
}

/** Ids are random, so an insert that finds its id taken when it is repeated was applied, and only its answer lost. */
const findsOwnRow = (failure: unknown): boolean => /unique constraint failed: \w+\.id\b/i.test(collectMessage(failure));

const APPLIED = { results: [], meta: { changes: 1 } };

/**
 * Calls `run` and retries transient errors with backoff. The last error is rethrown unchanged, except for an insert that
 * was already applied, which resolves to `applied`.
 */
export async function withD1Retry<T>(run: () => Promise<T>, label: string, applied?: T): Promise<T> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await run();
    } catch (failure) {
      if (attempt > 1 && applied !== undefined && findsOwnRow(failure)) return applied;
      if (attempt === MAX_ATTEMPTS || !isTransientD1Error(failure)) throw failure;
      const delay = BASE_DELAY_MS * 2 ** (attempt - 1) + Math.floor(Math.random() * JITTER_MS);
      if (process.env.KIVO_DEBUG)
        console.warn(
          `[d1-retry] transient error on ${label}, attempt ${attempt}/${MAX_ATTEMPTS}, retrying in ${delay}ms`,
        );
      await new Promise(done => setTimeout(done, delay));
    }
  }
}

const REAL_STATEMENT = Symbol.for('kivo.d1.realStatement');
const TERMINAL_STMT_METHODS = new Set<unknown>(['run', 'all', 'raw', 'first']);

type Call = (...args: unknown[]) => Promise<unknown>;

export const wrapD1WithRetry = (binding: D1Binding): D1Binding =>
  overridden(binding, {
    prepare: query => wrapStatement(binding.prepare(query)),
    // The binding's `batch` only accepts its own, unwrapped statements.
    batch: statements =>
      withD1Retry(
        () => binding.batch(statements.map(unwrapStatement)),
        'batch',
        statements.map(() => APPLIED),
      ),
    exec: query => withD1Retry(() => binding.exec(query), 'exec'),
  });

export function wrapStatement(statement: D1Statement): D1Statement {
  return new Proxy(statement, {
    get(target, name) {
      if (name === REAL_STATEMENT) return target;
      if (name === 'bind') return (...values: unknown[]) => wrapStatement(target.bind(...values));
      const member: unknown = Reflect.get(target, name, target);
      if (typeof member !== 'function') return member;
      const call = member.bind(target) as Call;
      if (!TERMINAL_STMT_METHODS.has(name)) return call;
      return (...args: unknown[]) =>
        withD1Retry(() => call(...args), String(name), name === 'run' ? APPLIED : undefined);
    },
  });
}

export const unwrapStatement = <T>(statement: T): T =>
  (statement as { [REAL_STATEMENT]?: T } | null | undefined)?.[REAL_STATEMENT] ?? statement;

/** Proxies `target` with some members replaced; the other methods stay bound to `target`. */
function overridden<T extends object>(target: T, members: Partial<T>): T {
  return new Proxy(target, {
    get(_, name) {
      if (Object.hasOwn(members, name)) return members[name as keyof T];
      const member: unknown = Reflect.get(target, name, target);
      return typeof member === 'function' ? member.bind(target) : member;
    },
  });
}
