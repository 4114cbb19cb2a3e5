import type { UserViewer } from '#modules/auth/viewer.ts';

/** The device user. */
export function deviceViewer(id: string, role: 'user' | 'admin' = 'user'): UserViewer {
  const user = {
    id,
    email: `${id}@example.org`,
    username: null,
    displayName: 'This device',
    avatarUrl: null,
    role,
    mustChangePassword: false,
    emailVerified: false,
    authVia: 'device',
  };
  return { kind: 'user', user, owner: { userId: id } };
}
