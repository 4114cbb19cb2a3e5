// Each installed app's origin and per-app host settings, stored as one JSON file per app.
import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import type { InstalledApp } from '#rarezaz/shared/installed-app.ts';
import type { Bounds } from '#rarezaz/shell/desktop-shell.ts';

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
  // Host settings: a reinstall keeps them.
  readonly launcher?: LauncherRecord | undefined;
  readonly launchAtLogin?: boolean | undefined;
  readonly windowBounds?: Bounds | undefined;
}

/** The app's entry in the desktop's application menu. */
export interface LauncherRecord {
  readonly path: string;
  readonly name: string;
}

const EXTENSION = '.json';

/** All I/O is synchronous, so read-modify-write updates can't interleave. */
export class InstallRecords {
  readonly #folder: string;

  constructor(folder: string) {
    this.#folder = folder;
    mkdirSync(folder, { recursive: true, mode: 0o700 });
  }

  /** An unreadable or malformed file counts as no record. */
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
    writeFileSync(`${path}.tmp`, JSON.stringify(record, null, 2), { flush: true, mode: 0o600 });
    renameSync(`${path}.tmp`, path);
  }

  /** Does nothing if there is no record. A field set to `undefined` is removed. */
  update(appId: string, change: Partial<InstallRecord>): void {
    const record = this.read(appId);
    if (record) this.write({ ...record, ...change });
  }

  delete(appId: string): void {
    rmSync(this.#path(appId), { force: true });
  }

  /** In directory order. */
  all(): InstallRecord[] {
    return readdirSync(this.#folder)
      .filter(name => name.endsWith(EXTENSION))
      .flatMap(name => this.read(decode(name.slice(0, -EXTENSION.length))) ?? []);
  }

  /** Encoded, because an id may contain any character, including a slash. */
  #path(appId: string): string {
    return join(this.#folder, encodeURIComponent(appId) + EXTENSION);
  }
}

/** Tolerates foreign files whose names aren't valid percent-encoding. */
function decode(name: string): string {
  try {
    return decodeURIComponent(name);
  } catch {
    return name;
  }
}

const text = z.string();
const texts = z.array(text);

/** Lists in `requires` and the fields that later hosts added may be missing. Unknown fields are allowed. */
const RecordSchema = z.object({
  appId: text,
  installedAt: text,
  updatedAt: text,
  source: text,
  author: z.object({}).nullable(),
  verified: z.boolean(),
  provenance: text,
  versionId: text.nullable(),
  requires: z
    .object({
      envelope: text,
      components: z.record(text, z.number()),
      actions: texts,
      ops: texts,
      features: texts,
      rarezaz: texts,
    })
    .partial(),
  permissions: texts,
  target: z.enum(['rarezaz', 'web']).optional(),
  revoked: z.boolean().optional(),
  updateAvailable: z.object({ versionId: text, compatible: z.boolean(), minHostVersion: text }).nullish(),
  launcher: z.object({ path: text, name: text }).optional(),
  launchAtLogin: z.boolean().optional(),
  windowBounds: z.object({ x: z.number(), y: z.number(), width: z.number(), height: z.number() }).optional(),
});

const isRecord = (value: unknown): value is InstallRecord => RecordSchema.safeParse(value).success;
