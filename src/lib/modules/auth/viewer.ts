/** The user or guest that a session belongs to. */
export type SessionOwner = { readonly userId: string } | { readonly guestId: string };

export interface ViewerUser {
  readonly id: string;
  readonly email: string;
  readonly username: string | null;
  readonly displayName: string | null;
  readonly avatarUrl: string | null;
  readonly role: 'user' | 'admin';
  readonly mustChangePassword: boolean;
  readonly emailVerified: boolean;
  /** How the user was authenticated; "device" for the user of this machine. */
  readonly authVia: string;
}

/** The user or guest on whose behalf a window or request acts. */
export type Viewer =
  | { readonly kind: 'user'; readonly user: ViewerUser; readonly owner: { readonly userId: string } }
  | { readonly kind: 'guest'; readonly guestId: string; readonly owner: { readonly guestId: string } };

/** A signed-in viewer, such as the device's user. */
export type UserViewer = Extract<Viewer, { readonly kind: 'user' }>;
