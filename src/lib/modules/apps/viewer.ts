/** Whose session history a session stands in. */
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
  /** How the person was recognised; "device" for the user of this machine. */
  readonly authVia: string;
}

/** For whom a window, a request or a look-up acts. */
export type Viewer =
  | { readonly kind: 'user'; readonly user: ViewerUser; readonly owner: { readonly userId: string } }
  | { readonly kind: 'guest'; readonly guestId: string; readonly owner: { readonly guestId: string } };

/** A signed-in viewer, such as the one person of a device. */
export type UserViewer = Extract<Viewer, { readonly kind: 'user' }>;
