// Detects features beyond components, actions and operations in unvalidated documents.
import { fieldAt, isPlainRecord, ownField } from '#base/records.ts';

type Detector = (spec: unknown) => boolean;

const isDeviceOperation = (name: unknown) => typeof name === 'string' && name.startsWith('platform.rarezaz.');

/** Whether an `allowedOperations` list, of an agent or an `agent.invoke` action, names a desktop operation. */
const agentsUseDeviceOps: Detector = spec => {
  // Values are added while they are visited: a recursive walk would overflow the stack on hostile nesting.
  const values = [spec];
  for (const value of values) {
    if (typeof value !== 'object' || value === null) continue;
    const allowed = ownField(value, 'allowedOperations');
    if (Array.isArray(allowed) && allowed.some(isDeviceOperation)) return true;
    for (const inner of Object.values(value)) values.push(inner);
  }
  return false;
};

const sizeOf = (value: unknown) => (isPlainRecord(value) ? Object.keys(value).length : 0);
const isMapAt =
  (...path: string[]): Detector =>
  spec =>
    isPlainRecord(fieldAt(spec, ...path));
const isAt =
  (value: string, ...path: string[]): Detector =>
  spec =>
    fieldAt(spec, ...path) === value;

/** By feature id, in the order in which requirements list them. */
export const FEATURE_DETECTORS = {
  'session.onCreate': spec => Array.isArray(fieldAt(spec, 'session', 'onCreate')),
  'session.mode.single': isAt('single', 'session', 'mode'),
  'session.titleHint': isMapAt('session', 'titleHint'),
  'session.scope.user': isAt('user', 'session', 'scope'),
  'data.queries': isMapAt('data', 'queries'),
  'data.collections.scope.user': spec => {
    const collections = fieldAt(spec, 'data', 'collections');
    return isPlainRecord(collections) && Object.values(collections).some(isAt('user', 'scope'));
  },
  agents: spec => sizeOf(fieldAt(spec, 'agents')) > 0,
  'agents.deviceOps': agentsUseDeviceOps,
  operations: spec => sizeOf(fieldAt(spec, 'operations')) > 0,
  schedules: spec => {
    const schedules = fieldAt(spec, 'schedules');
    return Array.isArray(schedules) && schedules.length > 0;
  },
  'meta.i18n': isMapAt('meta', 'i18n'),
  'meta.theme': isMapAt('meta', 'theme'),
  'meta.theme.palette': isMapAt('meta', 'theme', 'palette'),
  'meta.theme.font': spec =>
    ['fontId', 'displayFontId'].some(font => typeof fieldAt(spec, 'meta', 'theme', font) === 'string'),
  'meta.shell': isMapAt('meta', 'shell'),
  'meta.target.rarezaz': isAt('rarezaz', 'meta', 'target'),
  // An older host rejects the whole document for an unknown preset.
  'meta.theme.preset.rarezaz-native': isAt('rarezaz-native', 'meta', 'theme', 'preset'),
  'pages.multi': spec => sizeOf(fieldAt(spec, 'pages')) > 1,
} as const satisfies Record<string, Detector>;

export type FeatureId = keyof typeof FEATURE_DETECTORS;
export const FEATURE_IDS = Object.keys(FEATURE_DETECTORS) as FeatureId[];
