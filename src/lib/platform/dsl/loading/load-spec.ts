// Two ways to parse a document. The host parses what it stores strictly. A window parses tolerantly, so that a document
// for a newer host still opens, with placeholders for what is unsupported.

import { fieldAt, isPlainRecord, ownField, textOf } from '#base/records.ts';
import { UNKNOWN_COMPONENT_TYPE } from '../components/node.ts';
import { type AppSpec, AppSpecSchema } from '../document/app-spec.ts';
import type { SpecValidationError } from '../document/spec-validation-error.ts';
import { isKnownActionKind, isKnownComponentType } from './slots.ts';
import { isTyped, type TypedRecord, walkRawSpec } from './walk.ts';

/** The document versions that this host reads. */
export const SUPPORTED_ENVELOPES: readonly string[] = ['0.1'];

/** The limit of nodes replaced for invalid props in one load. */
export const MAX_SPEC_REPAIRS = 64;

const UNSUPPORTED_ACTION_KIND = '__unsupported';

export class SpecEnvelopeUnsupportedError extends Error {
  override readonly name = 'SpecEnvelopeUnsupportedError';
  /** The document's version; empty when it has none. */
  readonly envelope: string;

  constructor(envelope: string) {
    super(`spec envelope version '${envelope}' is not supported by this host`);
    this.envelope = envelope;
  }
}

type DegradedReason = 'type' | 'props';

/** One thing that this host replaced by a placeholder. */
export interface DegradedEntry {
  readonly kind: 'component' | 'action';
  /** Its path, such as `pages.home.children[2]`. */
  readonly path: string;
  readonly originalType: string;
  /** "type": this host doesn't know it; "props": its fields failed validation. */
  readonly reason: DegradedReason;
}

export interface SpecLoadResult {
  readonly spec: AppSpec;
  readonly degraded: readonly DegradedEntry[];
}

/** Some documents were stored with the session block inside a page. Moves it to the top level. */
export function recoverMisplacedPageSession(raw: unknown): unknown {
  if (!isPlainRecord(raw) || isPlainRecord(raw.session) || !isPlainRecord(raw.pages)) return raw;
  const page = Object.values(raw.pages).find(value => isPlainRecord(value) && isPlainRecord(value.session));
  return page ? { ...raw, session: (page as { session: unknown }).session } : raw;
}

/** Reads a stored document, or throws a `SpecValidationError`. */
export function parseStoredAppSpec(raw: unknown): AppSpec {
  return AppSpecSchema.parse(recoverMisplacedPageSession(raw));
}

/** Keeps a node's id, `showIf` and children. Its actions and all other fields are dropped. */
function buildPlaceholderNode(node: TypedRecord, reason: DegradedReason): TypedRecord {
  return {
    type: UNKNOWN_COMPONENT_TYPE,
    originalType: node.type,
    reason,
    ...(typeof node.id === 'string' && { id: node.id }),
    ...(typeof node.showIf === 'string' && { showIf: node.showIf }),
    ...(Array.isArray(node.children) && { children: node.children }),
  };
}

/** Replaces every component type and action kind that this host doesn't know. */
function markUnknown(document: unknown): DegradedEntry[] {
  const degraded: DegradedEntry[] = [];
  walkRawSpec(document, {
    component(node, { path, replace }) {
      if (isKnownComponentType(node.type)) return;
      degraded.push({ kind: 'component', path, originalType: node.type, reason: 'type' });
      replace(buildPlaceholderNode(node, 'type'));
    },
    action(action, { path, replace }) {
      if (isKnownActionKind(action.type) && action.type !== UNSUPPORTED_ACTION_KIND) return;
      degraded.push({ kind: 'action', path, originalType: action.type, reason: 'type' });
      replace({ type: UNSUPPORTED_ACTION_KIND, originalType: action.type });
    },
  });
  return degraded;
}

export interface RepairableComponent {
  readonly holder: Record<string, unknown> | unknown[];
  readonly key: string | number;
  readonly node: TypedRecord;
  readonly path: string;
}

/** The deepest component node on the path to an invalid value, or undefined outside the pages. */
export function findRepairableComponent(
  document: unknown,
  segments: readonly string[],
): RepairableComponent | undefined {
  if (segments[0] !== 'pages') return undefined;
  let found: RepairableComponent | undefined;
  let at = document;
  let path = '';
  for (const segment of segments) {
    if (typeof at !== 'object' || at === null) break;
    const holder = at as RepairableComponent['holder'];
    const inList = Array.isArray(holder);
    const key = inList ? Number(segment) : segment;
    path += inList ? `[${segment}]` : path ? `.${segment}` : segment;
    at = ownField(holder, segment);
    if (isTyped(at) && (isKnownComponentType(at.type) || at.type === UNKNOWN_COMPONENT_TYPE)) {
      found = { holder, key, node: at, path };
    }
  }
  return found;
}

/**
 * Parses a document for rendering, without mutating the input. Throws a `SpecEnvelopeUnsupportedError` for an
 * unsupported version, and a `SpecValidationError` for an error that no placeholder can cover.
 */
export function loadSpecEnvelope(input: unknown): SpecLoadResult {
  const document: unknown = JSON.parse(JSON.stringify(input) ?? 'null');
  const version = textOf(fieldAt(document, 'version'));
  if (!SUPPORTED_ENVELOPES.includes(version)) throw new SpecEnvelopeUnsupportedError(version);

  const degraded = markUnknown(document);
  for (let repairs = 0; ; ) {
    const result = AppSpecSchema.safeParse(document);
    if (result.success) return { spec: result.data, degraded };
    const repaired = repairComponents(document, result.error, MAX_SPEC_REPAIRS - repairs);
    if (repaired.length === 0) throw result.error;
    repairs += repaired.length;
    degraded.push(...repaired);
  }
}

/** Replaces at most `limit` components that have invalid props. */
function repairComponents(document: unknown, { issues }: SpecValidationError, limit: number): DegradedEntry[] {
  const repaired: DegradedEntry[] = [];
  for (const issue of issues) {
    if (repaired.length === limit) break;
    const found = findRepairableComponent(document, issue.path.map(String));
    // A node that is already a placeholder can't be repaired further.
    if (!found || found.node.type === UNKNOWN_COMPONENT_TYPE) continue;
    const { holder, key, node, path } = found;
    repaired.push({ kind: 'component', path, originalType: node.type, reason: 'props' });
    (holder as Record<string, unknown>)[key] = buildPlaceholderNode(node, 'props');
  }
  return repaired;
}
