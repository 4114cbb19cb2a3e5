import { type AccessContext, accessContextFor, compileAccessPolicy } from '#platform/dsl/access/access.ts';
import type { AppSpec } from '#platform/dsl/document/app-spec.ts';
import type { RunOperationRequest } from '#platform/runtime/transport/transport.ts';

/** The device's user may do everything in an app: on this device they own it, and hold every role that it declares. */
export function rarezazAccess(spec: AppSpec, ownerId: string, userId: string): AccessContext {
  const policy = compileAccessPolicy(spec);
  return accessContextFor(policy, { isOwner: userId === ownerId, signedIn: true, memberRoles: policy.roles });
}

/** As whom the Builder's preview shows the app; null outside a preview, and where it is shown as it is to its owner. */
export function previewAccess(
  { previewAs, previewSelf }: Pick<RunOperationRequest, 'previewAs' | 'previewSelf'>,
  sessionKind: string | null,
  spec: AppSpec,
  isOwner: boolean,
): AccessContext | null {
  if (sessionKind !== 'preview') return null;
  const policy = compileAccessPolicy(spec);
  if (previewAs === 'guest') return accessContextFor(policy, { isOwner: false, signedIn: false });
  if (previewAs) return accessContextFor(policy, { isOwner: false, signedIn: true, memberRoles: previewAs.roles });
  return previewSelf ? accessContextFor(policy, { isOwner, signedIn: true, ownerRoles: previewSelf.ownerRoles }) : null;
}
