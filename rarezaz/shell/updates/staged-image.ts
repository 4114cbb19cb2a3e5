import { open, readdir, rename, rm, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { type Release, sha512OfFile } from './release-feed.ts';

/**
 * The next version of an AppImage, in a file beside it. That file only ever appears complete and verified, and
 * installing it is one rename, so a kill or a full disk at any moment leaves an image that starts.
 */
export class StagedImage {
  readonly #image: string;
  readonly #staged: string;
  /** Named by PID, because hosts with different data folders may share the image. */
  readonly #partial: string;

  constructor(image: string, staged: string) {
    this.#image = image;
    this.#staged = staged;
    this.#partial = `${this.#staged}.${process.pid}`;
  }

  /** Whether the release is staged already, by another host or by an earlier run that was killed. */
  holds(release: Release): Promise<boolean> {
    return isImageOf(release, this.#staged);
  }

  /** Stages the image. Rejects, and leaves nothing behind, unless its size and hash are those of the release. */
  async write(
    { size, sha512 }: Release,
    chunks: AsyncIterable<Uint8Array>,
    onProgress: (transferred: number) => void,
  ): Promise<void> {
    await this.#removeLeftovers();
    try {
      await using file = await open(this.#partial, 'wx', 0o600);
      let transferred = 0;
      for await (const chunk of chunks) {
        transferred += chunk.length;
        if (transferred > size) throw new Error('The download is larger than announced');
        await file.appendFile(chunk);
        onProgress(transferred);
      }
      if (transferred < size) throw new Error('The download is incomplete');
      if ((await sha512OfFile(this.#partial)) !== sha512) throw new Error('The download has the wrong checksum');
      await file.chmod((await stat(this.#image)).mode & 0o777);
      await file.sync();
      await rename(this.#partial, this.#staged);
    } finally {
      await rm(this.#partial, { force: true });
    }
  }

  /**
   * The running host is unaffected: its mount keeps the old file open. Rejects if the staged file has been changed,
   * unless another host has installed the release.
   */
  async install(release: Release): Promise<void> {
    if (await this.holds(release)) await rename(this.#staged, this.#image);
    else if (!(await isImageOf(release, this.#image))) throw new Error('The downloaded update has been changed');
  }

  /** Removes the partial downloads of killed runs. */
  async #removeLeftovers(): Promise<void> {
    const folder = dirname(this.#staged);
    const prefix = `${basename(this.#staged)}.`;
    for (const name of await readdir(folder)) {
      if (name.startsWith(prefix) && !isOtherProcess(Number(name.slice(prefix.length)))) {
        await rm(join(folder, name), { force: true });
      }
    }
  }
}

/** False if the file can't be read. */
async function isImageOf({ sha512 }: Release, path: string): Promise<boolean> {
  return (await sha512OfFile(path).catch(() => undefined)) === sha512;
}

function isOtherProcess(pid: number): boolean {
  if (pid === process.pid) return false;
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    // EPERM: it runs, as another user.
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}
