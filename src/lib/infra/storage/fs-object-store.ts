import { randomUUID } from 'node:crypto';
import { lstatSync, rmSync } from 'node:fs';
import { readFile, rm } from 'node:fs/promises';
import { join, resolve, sep } from 'node:path';
import type { ObjectStore, StoredObject } from './stored-object.ts';
import { writeFileAtomically } from './write-file.ts';

const SEGMENT_RE = /^[A-Za-z0-9][A-Za-z0-9._-]{0,199}$/;

export function assertSegment(label: 'tenantId' | 'objectId', value: string): void {
  if (!SEGMENT_RE.test(value)) throw new Error(`fs-object-store: invalid ${label} '${value}'`);
}

/**
 * Stores objects as files: <root>/<tenant>/<object>. No locator can escape the tenant's folder, not even through a
 * symlink.
 */
export class FsObjectStore implements ObjectStore {
  readonly kind = 'fs';
  readonly #root: string;
  /** Temporary files of writes in progress. The name is not a valid tenant id. */
  readonly #tempFolder: string;

  /** The first store of a folder cleans up after a host that was killed mid-write. */
  constructor(root: string, { isFirst = true } = {}) {
    this.#root = resolve(root);
    this.#tempFolder = join(this.#root, '.drafts');
    if (isFirst) rmSync(this.#tempFolder, { recursive: true, force: true });
  }

  async put({ tenantId, objectId, bytes }: StoredObject): Promise<{ locator: string }> {
    assertSegment('tenantId', tenantId);
    const locator = `${tenantId}/${objectId}`;
    await writeFileAtomically(this.#pathOf(locator), bytes, join(this.#tempFolder, randomUUID()));
    return { locator };
  }

  async get(locator: string): Promise<Uint8Array> {
    return readFile(this.#pathOf(locator));
  }

  async delete(locator: string): Promise<void> {
    await rm(this.#pathOf(locator), { force: true });
  }

  #pathOf(locator: string): string {
    const parts = locator.split('/');
    const [tenantId, ...segments] = parts;
    if (tenantId === undefined || segments.length === 0)
      throw new Error(`fs-object-store: malformed locator '${locator}'`);
    assertSegment('tenantId', tenantId);
    for (const segment of segments) assertSegment('objectId', segment);
    const path = join(this.#root, ...parts);
    if (!path.startsWith(this.#root + sep) || this.#hasLink(parts))
      throw new Error(`fs-object-store: locator escapes root '${locator}'`);
    return path;
  }

  #hasLink(parts: string[]): boolean {
    return parts.some((_, last) =>
      lstatSync(join(this.#root, ...parts.slice(0, last + 1)), { throwIfNoEntry: false })?.isSymbolicLink(),
    );
  }
}
