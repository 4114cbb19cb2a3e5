// Detects features beyond components, actions and operations in unvalidated documents.
import { fieldAt, isPlainRecord } from '#base/records.ts';

type Detector = (spec: unknown) => boolean;

/**
 * Whether an `allowedOperations` list, of an agent or an `agent.invoke` action, names a desktop operation. Scans list
 * by list: one regular expression over the whole JSON would backtrack for minutes on hostile nesting.
 */
const agentsUseDeviceOps: Detector = spec =>
  JSON.stringify(spec)
    .split(']')
    .some(stretch => {
      const list = stretch.indexOf('"allowedOperations":[');
      return list >= 0 && stretch.includes('"platform.rarezaz.', list);
    });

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
