import { Emitter } from '#base/emitter.ts';
import type { OpExecutor, OpFacade, OpRunRequest } from '#infra/control-plane/local/op-executor.ts';
import type { OpEnvelope } from '#platform/operations/op-exec.ts';

interface Runner {
  readonly executor: Required<OpExecutor>;
  runs: number;
  /** Those that have answered, but go on with late calls. */
  lateRuns: number;
  idleTimer: NodeJS.Timeout | undefined;
}

/**
 * Gives each app a runner process of its own, so that its loops, leftover timers and crashes don't affect other apps.
 * The process ends with the app's last window. Agents and the Builder's preview run operations without a window, so
 * then it ends when nothing has run for a while.
 */
export class AppRunners extends Emitter<{ 'late-calls-ended': [appId: string] }> implements OpExecutor {
  readonly #createExecutor: () => Required<OpExecutor>;
  readonly #idleMs: number;
  /** Kept when a process ends, because an executor still counts the calls that its runs left pending in the host. */
  readonly #runners = new Map<string, Runner>();
  #openAppIds: readonly string[] = [];

  constructor(createExecutor: () => Required<OpExecutor>, idleMs = 10_000) {
    super();
    this.#createExecutor = createExecutor;
    this.#idleMs = idleMs;
  }

  async run(request: OpRunRequest, facade: OpFacade): Promise<OpEnvelope> {
    const { appId } = request;
    const runner = this.#runners.getOrInsertComputed(appId, () => ({
      executor: this.#createExecutor(),
      runs: 0,
      lateRuns: 0,
      idleTimer: undefined,
    }));
    const onLateCalls = async (ended: Promise<void>) => {
      request.onLateCalls?.(ended);
      runner.lateRuns++;
      await this.#keepDuring(ended, appId, runner);
      if (--runner.lateRuns === 0) this.emit('late-calls-ended', appId);
    };
    return this.#keepDuring(runner.executor.run({ ...request, onLateCalls }, facade), appId, runner);
  }

  async #keepDuring<Result>(work: Promise<Result>, appId: string, runner: Runner): Promise<Result> {
    runner.runs++;
    try {
      return await work;
    } finally {
      runner.runs--;
      clearTimeout(runner.idleTimer);
      runner.idleTimer = setTimeout(() => this.#closeIfUnused(appId, runner), this.#idleMs).unref();
    }
  }

  /** Call it when an app's window has opened or closed. */
  setOpenApps(appIds: readonly string[]): void {
    const closed = this.#openAppIds.filter(appId => !appIds.includes(appId));
    this.#openAppIds = appIds;
    for (const appId of closed) this.#closeIfUnused(appId, this.#runners.get(appId));
  }

  #closeIfUnused(appId: string, runner: Runner | undefined): void {
    if (runner?.runs === 0 && !this.#openAppIds.includes(appId)) runner.executor.close();
  }

  /** Ends the app's process, whatever it runs. */
  closeApp(appId: string): void {
    this.#runners.get(appId)?.executor.close();
  }

  close(): void {
    for (const { executor } of this.#runners.values()) executor.close();
  }
}
