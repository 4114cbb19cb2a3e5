/**
 * The two scripts that the shell runs in every document before the document's own. Only the text of the functions
 * reaches the page, so they use nothing from outside themselves but the settings they are given.
 */

/** What the page's side and the host's side of the bridge must agree on. The names are drawn anew for each host. */
export interface BridgeSettings {
  readonly origin: string;
  /** Global function through which the page sends; it is gone before the page's own scripts run. */
  readonly sender: string;
  /** Global object through which the host reaches the bridge. */
  readonly receiver: string;
  /** Begins a text that stands for a byte array. */
  readonly bytesMark: string;
  /** The host's own schemes: what a page fetches from them goes through its own origin. */
  readonly schemes: readonly string[];
}

/** From page to host. A long message travels as several texts: all but the last begin with "+", the last with ".". */
export type PageMessage =
  | { readonly call: number; readonly channel: string; readonly request?: unknown }
  /** Asks for the local paths of the files that wait under that number. */
  | { readonly files: number; readonly count: number }
  /** The page wanted a new window for that address. */
  | { readonly open: string };

/** From host to page, in one or more texts of the same form. */
export type HostMessage =
  | { readonly call: number; readonly reply?: unknown }
  | { readonly call: number; readonly error: { readonly message: string; readonly ipc?: unknown } }
  | { readonly event: string; readonly payload?: unknown }
  | { readonly files: number; readonly paths: readonly string[] };

export const PIECE_LENGTH = 128 * 1024;

/** From the guard in each frame's separate world to the host. */
export type GuardMessage =
  | { readonly kind: 'focus' | 'blur' | 'frame' }
  | { readonly kind: 'dark'; readonly isDark: boolean }
  | { readonly kind: 'link'; readonly url: string }
  | { readonly kind: 'title'; readonly title: string }
  | {
      readonly kind: 'key';
      readonly key: string;
      readonly control: boolean;
      readonly meta: boolean;
      readonly shift: boolean;
      readonly alt: boolean;
    };
