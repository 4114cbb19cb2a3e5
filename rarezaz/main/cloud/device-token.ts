import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { TaskQueue } from '#base/keyed-queue.ts';
import type { CredentialStore } from '#rarezaz/shell/desktop-shell.ts';

/**
 * Keeps the token that signs this device in to the service, under the protection of the person's login. Where the desktop
 * has no such place, the token lives as long as the host.
 */
export class DeviceTokenStore {
  readonly #writes = new TaskQueue();
  readonly #credentials: CredentialStore | undefined;
  readonly #entry: string;
  readonly #userData: string;

  constructor(credentials: CredentialStore | undefined, userData: string, serviceOrigin: string) {
    this.#credentials = credentials;
    // One machine can hold several hosts, and a host can be started against another service.
    this.#entry = `Kivo device token of ${userData} for ${serviceOrigin}`;
    this.#userData = userData;
  }

  /** Also takes over the file in which earlier hosts kept the token as plain text. */
  async load(): Promise<string | undefined> {
    await discard(join(this.#userData, 'device-token.bin'));
    const kept = (await this.#attempt(store => store.get(this.#entry)))?.trim() || undefined;
    const left = await readFile(this.#plainFile, 'utf8').then(
      text => text.trim(),
      () => undefined,
    );
    if (left === undefined) return kept;
    const isOnlyCopy = left !== '' && kept === undefined;
    if (!isOnlyCopy || (await this.#keep(left))) await discard(this.#plainFile);
    return kept ?? (left || undefined);
  }

  /** Changes take effect in the order in which they were asked for. */
  save(token: string | undefined): Promise<void> {
    return this.#writes.run(async () => {
      if (token === undefined) await this.#attempt(store => store.delete(this.#entry));
      else await this.#keep(token);
      // An old token left there would come back with the next start.
      await discard(this.#plainFile);
    });
  }

  get #plainFile(): string {
    return join(this.#userData, 'device-token');
  }

  async #keep(token: string): Promise<boolean> {
    return (await this.#attempt(store => store.set(this.#entry, token).then(() => true))) ?? false;
  }

  /** A store that refuses, because it is locked say, counts as none. */
  async #attempt<T>(use: (store: CredentialStore) => Promise<T>): Promise<T | undefined> {
    if (!this.#credentials) return undefined;
    try {
      return await use(this.#credentials);
    } catch (error) {
      console.warn('[cloud] the credential store failed:', error);
      return undefined;
    }
  }
}

/** A file that can't be deleted must not keep the host from starting. */
async function discard(path: string): Promise<void> {
  await rm(path, { force: true }).catch(error => console.warn('[cloud] an old token file stays:', error));
}
