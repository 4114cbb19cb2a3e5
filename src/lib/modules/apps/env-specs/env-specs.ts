// The environment that an app's code runs in. The host enforces it for outbound requests only; the service's sandbox
// enforces the rest.
import { randomUUID } from 'node:crypto';
import { and, eq } from 'drizzle-orm';
import { db } from '#infra/db/db.ts';
import { envSpecs } from '#infra/db/schema.ts';
import { sha256Hex } from '#infra/sha256.ts';
import type { EnvSpec } from '#platform/dsl/env-spec.ts';
import { getCurrentVersion } from '../versions.ts';

export type EnvSpecRow = typeof envSpecs.$inferSelect;

export const DEFAULT_BASE_KEY = 'node20';
const DEFAULT_BASE_DIGEST = 'cloudflare-sandbox-runner';

const resolveBaseDigest = () => process.env.KIVO_BASE_DIGEST ?? DEFAULT_BASE_DIGEST;

/** The app's environment: that of its newest version, or the default one, which is stored on first use. */
export async function getCurrentEnvSpec(tenantId: string, appId: string): Promise<{ row: EnvSpecRow; spec: EnvSpec }> {
  const envSpecId = (await getCurrentVersion(tenantId, appId))?.envSpecId;
  const chosen = envSpecId ? await getEnvSpecById(tenantId, envSpecId) : null;
  const row = chosen ?? (await ensureDefaultEnvSpec(tenantId, appId));
  return { row, spec: rowToSpec(row) };
}

export async function getEnvSpecById(tenantId: string, envSpecId: string): Promise<EnvSpecRow | null> {
  const found = db
    .select()
    .from(envSpecs)
    .where(and(eq(envSpecs.id, envSpecId), eq(envSpecs.ownerId, tenantId)));
  return (await found.get()) ?? null;
}

export async function ensureDefaultEnvSpec(tenantId: string, appId: string): Promise<EnvSpecRow> {
  return upsertEnvSpec({ tenantId, appId, spec: defaultEnvSpec() });
}

export function defaultEnvSpec(): EnvSpec {
  return {
    image: { baseKey: DEFAULT_BASE_KEY, baseDigest: resolveBaseDigest(), setup: '' },
    runtime: {
      network: { mode: 'open' },
      binaryAllowlist: [],
      mounts: { workspace: { persistent: true }, tmp: { sizeMb: 64 } },
      limits: { cpu: 1, memory: '512m', pids: 256, walltimeSec: 30 },
      lifecycle: { startOnAppOpen: false },
      secretsRefs: [],
    },
  };
}

interface EnvSpecToStore {
  readonly tenantId: string;
  readonly appId: string;
  readonly spec: EnvSpec;
}

/** Finds or inserts the app's row for this image. An existing row is not updated, even if its runtime rules differ. */
export async function upsertEnvSpec({ tenantId, appId, spec }: EnvSpecToStore): Promise<EnvSpecRow> {
  const specHash = computeSpecHash(spec);
  const find = () =>
    db
      .select()
      .from(envSpecs)
      .where(and(eq(envSpecs.appId, appId), eq(envSpecs.specHash, specHash)))
      .get();
  const existing = await find();
  if (existing) return existing;
  const now = new Date();
  await db
    .insert(envSpecs)
    .values({
      id: randomUUID(),
      ownerId: tenantId,
      appId,
      specHash,
      ...spec.image,
      ...spec.runtime,
      createdAt: now,
      updatedAt: now,
    })
    .onConflictDoNothing({ target: [envSpecs.appId, envSpecs.specHash] });
  // Read it back: a concurrent call may have won the insert.
  return (await find()) as EnvSpecRow;
}

export function rowToSpec(row: EnvSpecRow): EnvSpec {
  const { baseKey, baseDigest, setup, network, binaryAllowlist, mounts, limits, lifecycle, secretsRefs } = row;
  const runtime = { network, binaryAllowlist, mounts, limits, lifecycle, secretsRefs } as EnvSpec['runtime'];
  return { image: { baseKey, baseDigest, setup }, runtime };
}

/** Identifies the image: env specs with equal hashes build equal images. */
export function computeSpecHash(spec: EnvSpec): string {
  const image = { baseDigest: resolveBaseDigest(), setup: spec.image.setup };
  return sha256Hex(canonicalStringify(image));
}

/** JSON with sorted keys. */
export function canonicalStringify(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(canonicalStringify).join(',')}]`;
  if (typeof value !== 'object' || value === null) return JSON.stringify(value);
  const members = Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1));
  return `{${members.map(([key, member]) => `${JSON.stringify(key)}:${canonicalStringify(member)}`).join(',')}}`;
}
