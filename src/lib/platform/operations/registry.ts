// The operations that every app can call by name.
import { PLATFORM_OPERATION_FACTS, type PlatformOperationName } from '#platform/dsl/platform-operations.ts';
import type { OperationDefinition, OperationImplementation } from './operation.ts';
import { aiDescribeImage, aiGenerate, aiGenerateImage } from './platform/ai.ts';
import { dbAggregate, dbDelete, dbIncrement, dbInsert, dbQuery, dbUpdate } from './platform/db/db.ts';
import { fileExtractText, fileParseExcel } from './platform/file/file.ts';
import { geoGeocode } from './platform/geocode.ts';
import { httpRequest } from './platform/http/http.ts';
import { membersList } from './platform/members.ts';
import { notifyOwner } from './platform/notify.ts';
import {
  rarezazClipboardRead,
  rarezazClipboardWrite,
  rarezazFsList,
  rarezazFsRead,
  rarezazFsWrite,
  rarezazNotify,
  rarezazPick,
  rarezazShellOpen,
} from './platform/rarezaz/rarezaz.ts';

const IMPLEMENTATIONS: { readonly [Name in PlatformOperationName]: OperationImplementation } = {
  'platform.db.query': dbQuery,
  'platform.db.insert': dbInsert,
  'platform.db.update': dbUpdate,
  'platform.db.delete': dbDelete,
  'platform.db.increment': dbIncrement,
  'platform.db.aggregate': dbAggregate,
  'platform.file.parseExcel': fileParseExcel,
  'platform.file.extractText': fileExtractText,
  'platform.geo.geocode': geoGeocode,
  'platform.http.request': httpRequest,
  'platform.ai.generate': aiGenerate,
  'platform.ai.describeImage': aiDescribeImage,
  'platform.ai.generateImage': aiGenerateImage,
  'platform.notify.owner': notifyOwner,
  'platform.members.list': membersList,
  'platform.rarezaz.fs.read': rarezazFsRead,
  'platform.rarezaz.fs.list': rarezazFsList,
  'platform.rarezaz.fs.write': rarezazFsWrite,
  'platform.rarezaz.pick': rarezazPick,
  'platform.rarezaz.clipboard.read': rarezazClipboardRead,
  'platform.rarezaz.clipboard.write': rarezazClipboardWrite,
  'platform.rarezaz.shell.open': rarezazShellOpen,
  'platform.rarezaz.notify': rarezazNotify,
};

export const PLATFORM_OPERATIONS: readonly OperationDefinition[] = PLATFORM_OPERATION_FACTS.map(facts => ({
  ...facts,
  ...IMPLEMENTATIONS[facts.name],
}));

export const PLATFORM_OPERATION_NAMES: readonly string[] = PLATFORM_OPERATIONS.map(({ name }) => name);

export const PLATFORM_BY_NAME: ReadonlyMap<string, OperationDefinition> = new Map(
  PLATFORM_OPERATIONS.map(operation => [operation.name, operation]),
);

/** The operations whose callers must say who pays. */
export const PLATFORM_METERED_OPS: ReadonlySet<string> = new Set(
  PLATFORM_OPERATION_FACTS.filter(({ metered }) => metered).map(({ name }) => name),
);
