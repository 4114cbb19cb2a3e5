import { z } from 'zod';
import { fieldAt, recordOf, textOf } from '#base/records.ts';
import { walkRawSpec } from '../loading/walk.ts';
import { findPlatformOperations } from '../platform-operations.ts';
import { FEATURE_DETECTORS, FEATURE_IDS } from './features.ts';
import { rarezazRequirementPaths } from './rarezaz-paths.ts';

/** What a document needs of a host. Stored in install records, and sent by the service with every update offer. */
export interface SpecRequirements {
  readonly envelope: string;
  /** Component type to the highest revision used. */
  readonly components: Readonly<Record<string, number>>;
  readonly actions: readonly string[];
  readonly ops: readonly string[];
  readonly features: readonly string[];
  /** The paths of the desktop declaration. */
  readonly rarezaz: readonly string[];
}

const Names = z.array(z.string()).default([]);

/** Another version of the service or the host may not know all of the lists. */
export const SpecRequirementsSchema: z.ZodType<SpecRequirements> = z.object({
  envelope: z.string(),
  components: z.record(z.string(), z.number()).default({}),
  actions: Names,
  ops: Names,
  features: Names,
  rarezaz: Names,
});

// A fixed locale, so that the result is the same on every machine.
const byName = (a: string, b: string) => a.localeCompare(b, 'en');

const revisionOf = (version: unknown) => (typeof version === 'number' && version > 0 ? version : 1);
const valuesOf = (map: unknown) => Object.values(recordOf(map));

/** Computes the requirements of an unvalidated document of any shape. */
export function computeSpecRequirements(raw: unknown): SpecRequirements {
  const spec = recordOf(raw);
  const components = new Map<string, number>();
  const actions = new Set<string>();
  const ops = new Set<string>();
  const addOperation = (name: unknown) => {
    if (typeof name === 'string' && name.startsWith('platform.')) ops.add(name);
  };

  walkRawSpec(spec, {
    component({ type, version }) {
      components.set(type, Math.max(components.get(type) ?? 0, revisionOf(version)));
    },
    action({ type, operation }) {
      actions.add(type);
      if (type === 'operation.call') addOperation(operation);
    },
  });
  for (const query of valuesOf(fieldAt(spec, 'data', 'queries'))) addOperation(fieldAt(query, 'operation'));
  for (const operation of valuesOf(fieldAt(spec, 'operations'))) {
    const body = fieldAt(operation, 'body');
    if (typeof body === 'string') for (const name of findPlatformOperations(body)) ops.add(name);
  }

  return {
    envelope: textOf(spec.version),
    components: Object.fromEntries([...components].sort(([a], [b]) => byName(a, b))),
    actions: [...actions].sort(),
    ops: [...ops].sort(),
    features: FEATURE_IDS.filter(id => FEATURE_DETECTORS[id](spec)),
    rarezaz: rarezazRequirementPaths(fieldAt(spec, 'meta', 'rarezaz')),
  };
}
