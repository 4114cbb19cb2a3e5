import type { BrowserConnection } from './connection.ts';
import type { ExecutionContext, RemoteValue } from './protocol.ts';

/** The DevTools session of one page or out-of-process iframe. */
export class Session {
  readonly id: string;
  readonly targetId: string;
  /** Execution contexts by id. */
  readonly contexts = new Map<number, ExecutionContext>();
  readonly #connection: BrowserConnection;

  constructor(connection: BrowserConnection, id: string, targetId: string) {
    this.#connection = connection;
    this.id = id;
    this.targetId = targetId;
  }

  send<Result = unknown>(method: string, params: object = {}): Promise<Result> {
    return this.#connection.send(method, params, this.id);
  }

  /** Like `send`, but ignores failure: the page may close at any time. */
  async trySend(method: string, params: object = {}): Promise<void> {
    await this.send(method, params).catch(() => {});
  }

  /** Calls a global function of an injected script, without waiting for it. */
  callGlobal({ id: contextId }: ExecutionContext, name: string, argument: unknown): void {
    void this.trySend('Runtime.evaluate', {
      expression: `${name}(${JSON.stringify(argument)})`,
      contextId,
      silent: true,
    });
  }

  /** Evaluates a script and resolves with its awaited, JSON-serialized value. */
  async evaluate(expression: string, options: object = {}): Promise<unknown> {
    const { result, exceptionDetails } = await this.send<RemoteValue>('Runtime.evaluate', {
      expression,
      awaitPromise: true,
      returnByValue: true,
      ...options,
    });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value;
  }
}
