// The part of the desktop operations that needs only the file system: files, folders, and which of them were granted.
import { type Dirent, realpathSync } from 'node:fs';
import { appendFile, mkdir, open, opendir, stat, writeFile } from 'node:fs/promises';
import { basename, dirname, join, sep } from 'node:path';
import { normalizeFsPath, pickedCovers } from './rarezaz-fs-scope.ts';
import type {
  DirEntry,
  DirListing,
  FileContent,
  ListDirOptions,
  RarezazHost,
  ReadFileOptions,
  WriteFileOptions,
} from './rarezaz-host.ts';

type FileWork = Pick<RarezazHost, 'isPicked' | 'grant' | 'revokeAll' | 'readFile' | 'listDir' | 'writeFile'>;

export class DeviceFiles implements FileWork {
  readonly #granted = new Map<string, Set<string>>();

  isPicked(appId: string, path: string): boolean {
    return pickedCovers(this.#granted.get(appId) ?? [], path, sep);
  }

  /**
   * Grants each path also under its real name, as which the tests of links meet it. Nothing waits here: a page reads what
   * was dropped on it in the next moment.
   */
  grant(appId: string, paths: readonly string[]): void {
    const granted = this.#granted.getOrInsertComputed(appId, () => new Set());
    for (const path of paths.map(path => normalizeFsPath(path, sep))) {
      if (path !== null) granted.add(path).add(normalizeFsPath(realName(path), sep) ?? path);
    }
  }

  revokeAll(appId: string): void {
    this.#granted.delete(appId);
  }

  async readFile(path: string, { encoding, maxBytes }: ReadFileOptions): Promise<FileContent> {
    const facts = await stat(path);
    // Tested before opening: a pipe would keep the call waiting for a writer.
    if (!facts.isFile()) throw new Error(`'${path}' is not a file`);
    const bytes = Buffer.alloc(Math.min(facts.size, maxBytes));
    let taken = 0;
    await using file = await open(path);
    while (taken < bytes.length) {
      const { bytesRead } = await file.read(bytes, taken, bytes.length - taken, taken);
      if (bytesRead === 0) break;
      taken += bytesRead;
    }
    const content = bytes.toString(encoding, 0, taken);
    return { content, size: facts.size, truncated: facts.size > taken };
  }

  /** Takes the first entries in the system's order, then sorts those. */
  async listDir(path: string, { includeHidden, limit }: ListDirOptions): Promise<DirListing> {
    const kept: Dirent[] = [];
    let truncated = false;
    for await (const entry of await opendir(path)) {
      if (!includeHidden && entry.name.startsWith('.')) continue;
      truncated = kept.length === limit;
      if (truncated) break;
      kept.push(entry);
    }
    const entries = await Promise.all(kept.map(entry => describeEntry(path, entry)));
    const { compare } = new Intl.Collator();
    return { entries: entries.sort((a, b) => compare(a.name, b.name)), truncated };
  }

  async writeFile(path: string, content: string, options: WriteFileOptions): Promise<{ bytesWritten: number }> {
    const bytes = Buffer.from(content, options.encoding);
    if (options.createDirs) await mkdir(dirname(path), { recursive: true });
    await (options.append ? appendFile : writeFile)(path, bytes);
    return { bytesWritten: bytes.length };
  }
}

/** What isn't there yet, such as a file that is about to be saved, stands in its folder. */
function realName(path: string): string {
  try {
    return realpathSync(path);
  } catch {
    const folder = dirname(path);
    return folder === path ? path : join(realName(folder), basename(path));
  }
}

async function describeEntry(folder: string, entry: Dirent): Promise<DirEntry> {
  const path = join(folder, entry.name);
  const facts = await stat(path).catch(() => undefined);
  return {
    name: entry.name,
    path,
    kind: entry.isFile() ? 'file' : entry.isDirectory() ? 'dir' : 'other',
    size: facts?.size ?? 0,
    modifiedAt: Math.round(facts?.mtimeMs ?? 0),
  };
}
