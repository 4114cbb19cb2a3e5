// Text-to-text rewrites of a Messages body. None throws, and one that changes nothing returns the very same text.
import { fieldAt, isPlainRecord, ownField, parseJson } from '#base/records.ts';
import { sha256Hex } from '#infra/sha256.ts';
import { setJsonString } from './json-edit.ts';
import type { EffortMapping } from './providers/effort.ts';

const LEGACY_USER_ID = /^user_[0-9a-f]+_(?=account_)/;

export function readRequestModel(body: string): string | null {
  const model = fieldAt(parseJson(body), 'model');
  return typeof model === 'string' ? model : null;
}

export function rewriteRequestModel(body: string, model: string): string {
  const request = parseJson(body);
  return isPlainRecord(request) && request.model !== model ? setJsonString(body, ['model'], model) : body;
}

export const remapRequestEffort = (body: string, mapping: EffortMapping): string =>
  rewriteString(body, ['output_config', 'effort'], effort => ownField(mapping, effort) || effort);

/** A device id that is stable for a session, whichever machine runs its turns. */
export const proxyDeviceId = (agentKind: string, sessionId: string): string =>
  sha256Hex(`kivo-llm-proxy:${agentKind}:${sessionId}`);

export const pinRequestDeviceId = (body: string, deviceId: string): string =>
  rewriteString(body, ['metadata', 'user_id'], userId => pinUserIdDevice(userId, deviceId));

/** A user id is either a JSON object with a `device_id`, or has the legacy form. */
function pinUserIdDevice(userId: string, deviceId: string): string {
  const current = fieldAt(parseJson(userId), 'device_id');
  if (current === undefined) return userId.replace(LEGACY_USER_ID, `user_${deviceId}_`);
  return current === deviceId ? userId : setJsonString(userId, ['device_id'], deviceId);
}

function rewriteString(body: string, path: readonly string[], rewrite: (value: string) => string): string {
  const value = fieldAt(parseJson(body), ...path);
  if (typeof value !== 'string') return body;
  const rewritten = rewrite(value);
  return rewritten === value ? body : setJsonString(body, path, rewritten);
}
