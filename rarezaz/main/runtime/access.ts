import {
  type AccessContext,
  accessContextFor,
  type CompiledAccessPolicy,
  compileAccessPolicy,
} from '#platform/dsl/access/access.ts';
import type { AppSpec } from '#platform/dsl/document/app-spec.ts';
import type { RunOperationRequest } from '#platform/runtime/transport/transport.ts';

const policies = new WeakMap<AppSpec, CompiledAccessPolicy>();

/** Each call needs the policy. Stored documents are frozen and keep their identity until edited. */
const policyOf = (spec: AppSpec): CompiledAccessPolicy => policies.getOrInsertComputed(spec, compileAccessPolicy);

/** The device user owns every local app and holds every role it declares. */
export function rarezazAccess(spec: AppSpec, ownerId: string, userId: string): AccessContext {
  const policy = policyOf(spec);
  return accessContextFor(policy, { isOwner: userId === ownerId, signedIn: true, memberRoles: policy.roles });
}

/** The access context of the Builder preview's "view as" setting. Null outside a preview, or if none is set. */
export function previewAccess(
  { previewAs, previewSelf }: Pick<RunOperationRequest, 'previewAs' | 'previewSelf'>,
  sessionKind: string | null,
  spec: AppSpec,
  isOwner: boolean,
): AccessContext | null {
  if (sessionKind !== 'preview') return null;
  const policy = policyOf(spec);
  if (previewAs === 'guest') return accessContextFor(policy, { isOwner: false, signedIn: false });
  if (previewAs) return accessContextFor(policy, { isOwner: false, signedIn: true, memberRoles: previewAs.roles });
  return previewSelf ? accessContextFor(policy, { isOwner, signedIn: true, ownerRoles: previewSelf.ownerRoles }) : null;
}
