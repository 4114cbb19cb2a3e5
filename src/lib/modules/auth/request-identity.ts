// Who sent the current request to the service: a browser with a sign-in cookie, or a desktop host with a device token.
import { eq } from 'drizzle-orm';
import { db } from '#infra/db/db.ts';
import { users } from '#infra/db/schema.ts';
import { getRequestContext, getRequestCookie } from '#infra/request-context.ts';
import { memoized } from '#infra/request-memo.ts';
import { HOST_VERSION_HEADER } from '#rarezaz/shared/product.ts';
import { validateDeviceToken } from '../rarezaz/device-tokens.ts';
import { avatarUrlForUser } from './avatar.ts';
import type { ViewerUser } from './viewer.ts';

export interface RequestIdentity {
  readonly userId: string;
  readonly via: 'session' | 'device';
}

export type CurrentUser = ViewerUser & { readonly authVia: RequestIdentity['via'] };

/** Carries the anonymous identity of a signed-out browser. */
export const GUEST_COOKIE = 'kivo_guest_id';

/** A valid cookie wins over a bearer token; an invalid one doesn't stop the token from being checked. */
export async function resolveRequestIdentity(): Promise<RequestIdentity | null> {
  const { headers, signIn } = getRequestContext() ?? {};
  const sessionToken = signIn && getRequestCookie(signIn.cookie);
  const userId = sessionToken && (await signIn.userIdOf(sessionToken));
  if (userId) return { userId, via: 'session' };

  const bearer = /^bearer\s+(.*)$/i.exec(headers?.get('authorization') ?? '')?.[1] ?? '';
  const device = await validateDeviceToken(bearer.trim(), { hostVersion: headers?.get(HOST_VERSION_HEADER) });
  return device && { userId: device.userId, via: 'device' };
}

export const getCurrentUser = (): Promise<CurrentUser | null> => memoized('currentUser', loadCurrentUser);

async function loadCurrentUser(): Promise<CurrentUser | null> {
  const identity = await resolveRequestIdentity();
  const user = identity && (await db.select().from(users).where(eq(users.id, identity.userId)).get());
  if (!identity || !user) return null;
  const { id, email, username, displayName, role, mustChangePassword } = user;
  return {
    id,
    email,
    username,
    displayName,
    avatarUrl: avatarUrlForUser(user),
    role,
    mustChangePassword,
    emailVerified: user.emailVerifiedAt !== null,
    authVia: identity.via,
  };
}
