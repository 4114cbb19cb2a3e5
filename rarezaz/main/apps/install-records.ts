// How each installed app came to this device, and what the host remembers for it: one small JSON file for each app.
import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { isPlainRecord } from '#base/records.ts';
import type { InstalledApp } from '#rarezaz/shared/installed-app.ts';
import type { Bounds } from '#rarezaz/shell/desktop-shell.ts';

/** The fields in the order in which they are written. */
export interface InstallRecord
  extends Pick<
    InstalledApp,
    | 'installedAt'
    | 'updatedAt'
    | 'source'
    | 'author'
    | 'verified'
    | 'provenance'
    | 'versionId'
    | 'requires'
    | 'permissions'
    | 'target'
    | 'revoked'
    | 'updateAvailable'
  > {
  readonly appId: string;
  // What the host itself remembers: a new install leaves it as it is.
  readonly launcher?: LauncherRecord | undefined;
  readonly launchAtLogin?: boolean | undefined;
  readonly windowBounds?: Bounds | undefined;
}

/** The file in the desktop's own menus that opens the app. */
export interface LauncherRecord {
  readonly path: string;
  readonly name: string;
}

const ENDING = '.json';

/** Reads and writes at once, without waiting: no two changes of a record can cross. */
export class InstallRecords {
  readonly #folder: string;

  constructor(folder: string) {
    this.#folder = folder;
    mkdirSync(folder, { recursive: true });
  }

  /** A file that can't be read, or holds something else, counts as no record. */
  read(appId: string): InstallRecord | undefined {
    try {
      const record: unknown = JSON.parse(readFileSync(this.#path(appId), 'utf8'));
      return isRecord(record) && record.appId === appId ? record : undefined;
    } catch {
      return undefined;
    }
  }

  write(record: InstallRecord): void {
    const path = this.#path(record.appId);
    writeFileSync(`${path}.tmp`, JSON.stringify(record, null, 2), { flush: true });
    renameSync(`${path}.tmp`, path);
  }

  /** Changes nothing when there is no record. A field set to `undefined` goes. */
  update(appId: string, change: Partial<InstallRecord>): void {
    const record = this.read(appId);
    if (record) this.write({ ...record, ...change });
  }

  delete(appId: string): void {
    rmSync(this.#path(appId), { force: true });
  }

  /** In the order in which the folder lists them. */
  all(): InstallRecord[] {
    return readdirSync(this.#folder)
      .filter(name => name.endsWith(ENDING))
      .flatMap(name => this.read(decode(name.slice(0, -ENDING.length))) ?? []);
  }

  /** Ids may hold any character, a slash included. */
  #path(appId: string): string {
    return join(this.#folder, encodeURIComponent(appId) + ENDING);
  }
}

/** Other files may lie in the folder. */
function decode(name: string): string {
  try {
    return decodeURIComponent(name);
  } catch {
    return name;
  }
}

const isRecord = (value: unknown): value is InstallRecord =>
  isPlainRecord(value) && typeof value.updatedAt === 'string' && isPlainRecord(value.requires);
