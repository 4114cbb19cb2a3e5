import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { TaskQueue } from '#base/keyed-queue.ts';
import type { CredentialStore } from '#rarezaz/shell/desktop-shell.ts';

/** Persists the device token in the desktop's credential store. Without one, the token lasts until the host quits. */
export class DeviceTokenStore {
  /** Loads and saves apply in call order. */
  readonly #queue = new TaskQueue();
  readonly #credentials: CredentialStore | undefined;
  readonly #entry: string;
  readonly #userData: string;

  constructor(credentials: CredentialStore | undefined, userData: string, serviceOrigin: string) {
    this.#credentials = credentials;
    // Keyed by both: a machine can have several hosts, and a host can be started against another service.
    this.#entry = `Kivo device token of ${userData} for ${serviceOrigin}`;
    this.#userData = userData;
  }

  /** Also migrates the plain-text token file of older hosts. Never rejects. */
  load(): Promise<string | undefined> {
    return this.#queue.run(() => this.#load());
  }

  async #load(): Promise<string | undefined> {
    await discard(join(this.#userData, 'device-token.bin'));
    const stored = (await this.#attempt(store => store.get(this.#entry)))?.trim() || undefined;
    const legacy = await readFile(this.#plainFile, 'utf8').then(
      text => text.trim(),
      () => undefined,
    );
    if (legacy === undefined) return stored;
    const isOnlyCopy = legacy !== '' && stored === undefined;
    if (!isOnlyCopy || (await this.#storeInKeyring(legacy))) await discard(this.#plainFile);
    return stored ?? (legacy || undefined);
  }

  save(token: string | undefined): Promise<void> {
    return this.#queue.run(async () => {
      if (token === undefined) await this.#attempt(store => store.delete(this.#entry));
      else await this.#storeInKeyring(token);
      // A leftover file would restore the old token at the next start.
      await discard(this.#plainFile);
    });
  }

  get #plainFile(): string {
    return join(this.#userData, 'device-token');
  }

  async #storeInKeyring(token: string): Promise<boolean> {
    return (await this.#attempt(store => store.set(this.#entry, token).then(() => true))) ?? false;
  }

  /** A failing store (a locked keyring, for example) is treated as absent. */
  async #attempt<T>(use: (store: CredentialStore) => Promise<T>): Promise<T | undefined> {
    if (!this.#credentials) return undefined;
    try {
      return await use(this.#credentials);
    } catch (error) {
      console.warn('[cloud] the credential store failed:', (error as Error).message);
      return undefined;
    }
  }
}

/** Failing to delete the file must not stop the host from starting. */
async function discard(path: string): Promise<void> {
  await rm(path, { force: true }).catch(error => console.warn('[cloud] could not delete an old token file:', error));
}
