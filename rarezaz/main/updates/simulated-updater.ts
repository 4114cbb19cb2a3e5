import { Emitter } from '#base/emitter.ts';
import type { DesktopShell, UpdateClient, UpdateEvents, UpdateSettings } from '#rarezaz/shell/desktop-shell.ts';
import { inBackground } from '../background.ts';

const MIB = 1024 * 1024;

/** The simulated client, if `KIVO_UPDATE_SIMULATE` asks for one. Packaged builds ignore the variable. */
export function simulatedUpdater({ isPackaged }: Pick<DesktopShell, 'isPackaged'>): UpdateClient | undefined {
  const mode = process.env.KIVO_UPDATE_SIMULATE;
  return mode && !isPackaged ? new SimulatedUpdater(mode) : undefined;
}

/**
 * Simulates an update without a feed, for work on the update screens. Modes: "error", "none", or any other to download.
 */
class SimulatedUpdater extends Emitter<UpdateEvents> implements UpdateClient {
  readonly #mode: string;
  #settings: UpdateSettings | undefined;

  constructor(mode: string) {
    super();
    this.#mode = mode;
  }

  configure(settings: UpdateSettings): void {
    this.#settings = settings;
  }

  async check(): Promise<void> {
    await delay(1200);
    if (this.#mode === 'error') throw new Error('net::ERR_INTERNET_DISCONNECTED (simulated)');
    if (this.#mode === 'none') return this.emit('none-available');
    const version = process.env.KIVO_UPDATE_SIMULATE_VERSION || '9.9.9';
    this.emit('available', { version });
    inBackground('updater', this.#download(version));
  }

  async #download(version: string): Promise<void> {
    const total = 126 * MIB;
    await delay(600);
    for (let percent = 1; percent <= 100; percent++) {
      await delay(80);
      this.emit('progress', { percent, transferred: (total * percent) / 100, total, bytesPerSecond: 15.4 * MIB });
    }
    this.emit('downloaded', { version });
  }

  quitAndInstall(): void {
    this.#settings?.log('info', 'simulated install: nothing to install');
  }
}

// Not `node:timers/promises`, which fake timers don't control.
const delay = (milliseconds: number) => new Promise(resolve => setTimeout(resolve, milliseconds));
