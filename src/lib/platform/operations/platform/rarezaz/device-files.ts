// The part of `RarezazHost` that only needs the file system: file access and path grants.
import { type Dirent, realpathSync } from 'node:fs';
import { appendFile, mkdir, open, opendir, stat } from 'node:fs/promises';
import { basename, dirname, join, sep } from 'node:path';
import { decodeText } from './decode-text.ts';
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
import { replaceFile } from './replace-file.ts';

type FileMethods = Pick<RarezazHost, 'isPicked' | 'grant' | 'revokeAll' | 'readFile' | 'listDir' | 'writeFile'>;

export class DeviceFiles implements FileMethods {
  readonly #granted = new Map<string, Set<string>>();

  isPicked(appId: string, path: string, home: string): boolean {
    return pickedCovers(this.#granted.get(appId) ?? [], path, sep, home);
  }

  /**
   * Also grants each path's real path, which the symlink check compares against. Synchronous, because a page reads a
   * dropped file immediately.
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
    const stats = await stat(path);
    // Check before opening: opening a FIFO would block until there is a writer.
    if (!stats.isFile()) throw new Error(`'${path}' is not a file`);
    const bytes = Buffer.alloc(Math.min(stats.size, maxBytes));
    let count = 0;
    await using file = await open(path);
    while (count < bytes.length) {
      const { bytesRead } = await file.read(bytes, count, bytes.length - count, count);
      if (bytesRead === 0) break;
      count += bytesRead;
    }
    const read = bytes.subarray(0, count);
    const truncated = stats.size > count;
    const content = encoding === 'utf8' ? decodeText(read, { truncated, keepsMark: true }) : read.toString(encoding);
    return { content, size: stats.size, truncated };
  }

  /** Takes the first entries in directory order, then sorts those. */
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
    await (options.append ? appendFile : replaceFile)(path, bytes);
    return { bytesWritten: bytes.length };
  }
}

/** Like `realpath`, but a missing file (one about to be saved) is resolved through its parent. */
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
  // A dangling or unreadable link is listed with size and time 0.
  const stats = await stat(path).catch(() => undefined);
  return {
    name: entry.name,
    path,
    kind: entry.isFile() ? 'file' : entry.isDirectory() ? 'dir' : 'other',
    size: stats?.size ?? 0,
    modifiedAt: Math.round(stats?.mtimeMs ?? 0),
  };
}
