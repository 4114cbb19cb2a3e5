import { spawn } from 'node:child_process';
import { text } from 'node:stream/consumers';
import { setTimeout as delay } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { TaskQueue } from '#base/keyed-queue.ts';
import { killOnHostExit } from '../kill-on-host-exit.ts';
import type { WriteTurns } from './write-turns.ts';

const PROGRAM = fileURLToPath(new URL('./statement-program.ts', import.meta.url));
const FIRST_PAUSE_MS = 1000;
const MAX_PAUSE_MS = 32_000;

/**
 * Runs statements that go through a whole table, such as CREATE INDEX. SQLite can't interrupt them, and they would keep
 * everybody else from writing for seconds. So each runs in a process of its own, which is killed when another write
 * arrives, and starts again after a pause. After a minute, the others have to wait.
 */
export class LongWrites {
  readonly #file: string;
  readonly #turns: WriteTurns;
  readonly #queue = new TaskQueue();

  constructor(file: string, turns: WriteTurns) {
    this.#file = file;
    this.#turns = turns;
  }

  run(statement: string): Promise<void> {
    return this.#queue.run(async () => {
      for (let pause = FIRST_PAUSE_MS; pause <= MAX_PAUSE_MS; pause *= 2) {
        const isDone = await this.#turns.runUntilWanted(signal => this.#execute(statement, signal));
        if (isDone) return;
        await delay(pause, undefined, { ref: false });
      }
      await this.#turns.runElsewhere(() => this.#execute(statement));
    });
  }

  /** Resolves with whether the statement was completed. */
  async #execute(statement: string, signal?: AbortSignal): Promise<boolean> {
    const program = spawn(process.execPath, ['--no-warnings', PROGRAM, this.#file, statement], {
      signal,
      killSignal: 'SIGKILL',
      stdio: ['ignore', 'ignore', 'pipe'],
    });
    // The next start must not wait for it.
    killOnHostExit(program);
    const failure = text(program.stderr);
    // An abort emits an error, too, but the database is free only once the process has ended.
    program.on('error', () => {});
    const code = await new Promise(resolve => program.once('close', resolve));
    if (code !== 0 && !signal?.aborted) throw new Error(await failure);
    return code === 0;
  }
}
