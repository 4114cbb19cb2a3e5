import { spawn } from 'node:child_process';
import { basename, dirname, join } from 'node:path';
import { Emitter } from '#base/emitter.ts';
import { errorMessage } from '#base/error-message.ts';
import { compareSemver } from '#platform/dsl/compatibility/host-version.ts';
import type { DesktopShell, UpdateClient, UpdateEvents, UpdateSettings } from '../desktop-shell.ts';
import type { Release } from './release-feed.ts';
import type { Offer } from './release-server.ts';
import type { StagedImage } from './staged-image.ts';

export interface ReleaseFeed {
  /** The folder that serves the feed and the images. */
  readonly url: string;
  /** Ed25519, in PEM. */
  readonly publicKey: string;
}

type Host = Pick<DesktopShell, 'execPath' | 'startCommand' | 'appVersion' | 'onQuit' | 'quit'>;

/**
 * Updates a host that runs from an AppImage by replacing that file, so that everything that points to it stays valid.
 */
export class AppImageUpdater extends Emitter<UpdateEvents> implements UpdateClient {
  readonly waitingFile: string;
  readonly #host: Host;
  readonly #quitting = new AbortController();
  #feed: ReleaseFeed;
  #log: UpdateSettings['log'] = () => {};
  #download: Promise<void> | undefined;
  /** Set from a verified download until the attempt to install it. */
  #ready: { readonly staged: StagedImage; readonly release: Release } | undefined;
  /** The result of the last attempt to install. */
  #installed = Promise.resolve(false);

  constructor(host: Host, feed: ReleaseFeed) {
    super();
    this.#host = host;
    this.waitingFile = join(dirname(host.execPath), `.${basename(host.execPath)}.update`);
    this.#feed = feed;
    host.onQuit(async () => {
      this.#quitting.abort();
      await this.#download;
      await this.#install();
    });
  }

  configure({ feedUrl, log }: UpdateSettings): void {
    this.#feed = { ...this.#feed, url: feedUrl ?? this.#feed.url };
    this.#log = log;
  }

  async check(): Promise<void> {
    // Imported lazily so that their dependencies don't delay the browser's launch.
    const [{ fetchOffer }, { StagedImage }] = await Promise.all([
      import('./release-server.ts'),
      import('./staged-image.ts'),
    ]);
    const offer = await fetchOffer(this.#feed.url, this.#feed.publicKey).catch(error => {
      throw withReason(error);
    });
    const { version } = offer.release;
    this.#log('info', `running ${this.#host.appVersion}; the feed offers ${version}`);
    if (compareSemver(version, this.#host.appVersion) <= 0) return this.emit('none-available');
    this.emit('available', { version });
    this.#download = this.#stage(offer, new StagedImage(this.#host.execPath, this.waitingFile));
  }

  quitAndInstall(): void {
    void this.#install().then(isInstalled => {
      if (!isInstalled) return;
      // The new host waits for this one's single-instance lock, which is released at exit.
      process.once('exit', () => relaunch(this.#host.startCommand));
      void this.#host.quit();
    });
  }

  /** Never rejects: the outcome is an event. */
  async #stage({ release, fetchImage }: Offer, staged: StagedImage): Promise<void> {
    const { signal } = this.#quitting;
    const { version, size: total } = release;
    try {
      if (!(await staged.holds(release))) {
        const start = performance.now();
        await staged.write(release, fetchImage(signal), transferred => {
          const bytesPerSecond = (1000 * transferred) / (performance.now() - start);
          this.emit('progress', { percent: (100 * transferred) / total, transferred, total, bytesPerSecond });
        });
      }
    } catch (error) {
      return signal.aborted ? this.emit('cancelled') : this.emit('error', withReason(error));
    }
    this.#ready = { staged, release };
    this.emit('downloaded', { version });
  }

  /** Resolves to whether an update was installed. Attempts queue up, so that quitting waits for one that has begun. */
  #install(): Promise<boolean> {
    this.#installed = this.#installed.then(() => this.#installNow());
    return this.#installed;
  }

  async #installNow(): Promise<boolean> {
    const update = this.#ready;
    if (!update) return false;
    this.#ready = undefined;
    try {
      await update.staged.install(update.release);
    } catch (error) {
      this.emit('error', withReason(error));
      return false;
    }
    this.#log('info', `installed the update as ${this.#host.execPath}`);
    return true;
  }
}

/** `fetch` only says "fetch failed" or "terminated"; what the user can act on is in the cause. */
function withReason(error: unknown): Error {
  const reason = Error.isError(error) && error.cause ? errorMessage(error.cause) : '';
  return new Error([errorMessage(error), reason].filter(Boolean).join(': '), { cause: error });
}

function relaunch([program = '', ...args]: readonly string[]): void {
  spawn(program, args, { detached: true, stdio: 'ignore' });
}
