// Who the live preview runs as: the author, or a simulated role, member or guest.
import { compileAccessPolicy, effectiveRoles, ownerEffectiveRoles } from '#platform/dsl/access/access.ts';
import type { AppSpec } from '#platform/dsl/document/app-spec.ts';
import type { PageViewer } from '#platform/runtime/react/runtime-hooks.ts';
import type { PreviewFields } from '#rarezaz/renderer/host/runtime-transport.ts';
import type { AppViewer } from '#rarezaz/shared/installed-app.ts';

/** "" is the author; "none" is a signed-in user without roles. */
export type ViewAs = '' | 'none' | 'guest' | `role:${string}`;

export interface PreviewAudience {
  readonly access: AppSpec['access'];
  readonly isWebApp: boolean;
  readonly isOwnApp: boolean;
  readonly isPublic: boolean;
  /** The roles that the author chose for themselves; null if none. */
  readonly ownerRoles: readonly string[] | null;
}

/** Everyone who can be simulated. Empty if the draft declares no roles. */
export function viewAsChoices({ access, isWebApp, isPublic }: PreviewAudience): ViewAs[] {
  const roles = (access?.roles ?? []).map(({ id }): ViewAs => `role:${id}`);
  if (roles.length === 0) return [];
  return isWebApp && isPublic ? [...roles, 'none', 'guest'] : [...roles, 'none'];
}

/** Falls back to the author when the chosen role or the guest is no longer offered. */
export const effectiveViewAs = (choice: ViewAs, audience: PreviewAudience): ViewAs =>
  viewAsChoices(audience).includes(choice) ? choice : '';

export const simulatedRoles = (viewAs: ViewAs): string[] =>
  viewAs.startsWith('role:') ? [viewAs.slice('role:'.length)] : [];

/** The viewer that the preview's pages see. */
export function previewViewer(viewAs: ViewAs, audience: PreviewAudience, user: AppViewer): PageViewer {
  if (viewAs === 'guest') return { kind: 'guest', id: null, name: null, avatar: null, isOwner: false, roles: [] };
  const { isWebApp, isOwnApp, ownerRoles } = audience;
  const policy = compileAccessPolicy(audience);
  const ownRoles = isWebApp && isOwnApp ? ownerEffectiveRoles(policy, ownerRoles) : policy.roles;
  return {
    kind: 'user',
    ...user,
    isOwner: viewAs === '' && isOwnApp,
    roles: viewAs === '' ? ownRoles : effectiveRoles(policy, { signedIn: true, memberRoles: simulatedRoles(viewAs) }),
  };
}

/** The identity that the host applies to the preview's operations. */
export function previewFields(viewAs: ViewAs, { isWebApp, isOwnApp, ownerRoles }: PreviewAudience): PreviewFields {
  if (viewAs === 'guest') return { previewAs: 'guest' };
  if (viewAs !== '') return { previewAs: { roles: simulatedRoles(viewAs) } };
  return isWebApp && isOwnApp ? { previewSelf: { ownerRoles: ownerRoles && [...ownerRoles] } } : {};
}
