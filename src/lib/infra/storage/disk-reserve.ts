import { randomBytes } from 'node:crypto';
import { statfsSync, statSync, truncateSync } from 'node:fs';
import { rm, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

const RESERVE_BYTES = 2_000_000;

/** A file that only holds disk space. Deleting rows first grows SQLite's write-ahead log, so it fails on a full disk. */
export class DiskReserve {
  readonly #path: string;

  constructor(dataDir: string) {
    this.#path = join(dataDir, 'reserve');
  }

  get size(): number {
    return statSync(this.#path, { throwIfNoEntry: false })?.size ?? 0;
  }

  /**
   * For writes that can't wait for the user to free space: opening the database, and the last state of a closing window.
   * Frees half, and keeps the rest for a removal.
   */
  shrinkIfDiskIsFull(): void {
    try {
      const { bavail, bsize } = statfsSync(this.#path);
      if (bavail * bsize < RESERVE_BYTES / 2) truncateSync(this.#path, Math.floor(this.size / 2));
    } catch {
      // There is no reserve yet.
    }
  }

  async fill(): Promise<void> {
    const existing = await stat(this.#path).catch(() => undefined);
    if (existing?.size === RESERVE_BYTES) return;
    // Random, because file systems can compress zeros. On a full disk, whatever fitted stays reserved.
    await writeFile(this.#path, randomBytes(RESERVE_BYTES), { mode: 0o600 }).catch(() => {});
  }

  /** Frees the space for the duration of `work`. */
  async lendTo(work: () => Promise<unknown>): Promise<void> {
    await rm(this.#path, { force: true });
    try {
      await work();
    } finally {
      await this.fill();
    }
  }
}
