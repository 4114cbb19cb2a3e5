import type { BrowserConnection } from './connection.ts';
import type { ExecutionContext, RemoteValue } from './protocol.ts';

/** The shell's line to one page, or to one embedded frame that has a process of its own. */
export class Session {
  readonly id: string;
  readonly targetId: string;
  /** The frame's worlds of script by their number. */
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

  /** For commands whose page may go away at any moment, which is no fault. */
  async tell(method: string, params: object = {}): Promise<void> {
    await this.send(method, params).catch(() => {});
  }

  /** Runs a script and resolves with its awaited value, as JSON can carry it. */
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
