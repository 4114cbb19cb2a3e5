// Each installed app's origin and per-app host settings, stored as one JSON file per app.
import { mkdirSync, readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import { lenient } from '#base/tolerant-schema.ts';
import { decodeUrlText, encodeUrlText } from '#base/url-text.ts';
import { SpecRequirementsSchema } from '#platform/dsl/compatibility/requirements.ts';
import type { AppAbility, InstalledApp } from '#rarezaz/shared/installed-app.ts';
import type { Bounds } from '#rarezaz/shell/desktop-shell.ts';
import { AppAuthorSchema } from '../cloud/reply-schemas.ts';
import { readJsonFile, writeJsonFile } from '../json-file.ts';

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
  /** Missing in records of older hosts. */
  readonly abilities?: readonly AppAbility[] | undefined;
  /** Missing in records of older hosts. */
  readonly documentHash?: string | undefined;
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
    const { data: record } = RecordSchema.safeParse(readJsonFile(this.#path(appId)));
    return record?.appId === appId ? record : undefined;
  }

  write(record: InstallRecord): void {
    const path = this.#path(record.appId);
    writeJsonFile(path, RecordSchema.parse(record), { flush: true });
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
      .flatMap(name => this.read(decodeUrlText(name.slice(0, -EXTENSION.length))) ?? []);
  }

  /** Encoded, because an id may contain any character, including a slash. */
  #path(appId: string): string {
    return join(this.#folder, encodeUrlText(appId) + EXTENSION);
  }
}

const text = z.string();

export const BoundsSchema: z.ZodType<Bounds> = z.object({
  x: z.number(),
  y: z.number(),
  width: z.number(),
  height: z.number(),
});

/**
 * Reads and writes records, so that nothing is written that could not be read. What came from a service or a package
 * falls back to "unknown": an odd value there must not cost the app its record. Newer hosts may have added fields.
 */
const RecordSchema: z.ZodType<InstallRecord> = z.looseObject({
  appId: text,
  installedAt: text,
  updatedAt: text,
  source: z.enum(['package', 'own', 'local']),
  author: AppAuthorSchema.nullable().catch(null),
  verified: z.boolean(),
  provenance: text.catch('unreviewed'),
  versionId: text.nullable().catch(null),
  requires: SpecRequirementsSchema,
  permissions: z.array(text),
  abilities: lenient(z.array(text as z.ZodType<AppAbility>)),
  documentHash: lenient(text),
  target: z.enum(['rarezaz', 'web']).default('web'),
  revoked: z.boolean().default(false),
  updateAvailable: z.object({ versionId: text, compatible: z.boolean(), minHostVersion: text }).nullable().catch(null),
  launcher: lenient(z.object({ path: text, name: text })),
  launchAtLogin: lenient(z.boolean()),
  windowBounds: lenient(BoundsSchema),
});
