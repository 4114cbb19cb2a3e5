/** One row of a menu, or one title of the menu bar, ready to be displayed. */
export interface MenuEntry {
  /** Unique among all menus, so that a choice in an outdated menu can't trigger another item. */
  readonly id: number;
  readonly role: 'menuitem' | 'menuitemcheckbox' | 'menuitemradio' | 'separator';
  readonly label: string;
  readonly enabled: boolean;
  readonly checked?: boolean;
  /** Such as "Ctrl+N". */
  readonly shortcut?: string;
  readonly submenu?: readonly MenuEntry[];
}

/** From the host to a window's menus. */
export type MenuCommand =
  | { readonly kind: 'set-bar'; readonly entries: readonly MenuEntry[] }
  | { readonly kind: 'open-bar' }
  | { readonly kind: 'open-popup'; readonly popup: number; readonly entries: readonly MenuEntry[] };

/** From a window's menus to the host. */
export interface MenuClosed {
  readonly kind: 'menu-closed';
  /** Absent for the menu bar. */
  readonly popup?: number | undefined;
  /** The id of the chosen entry. */
  readonly choice?: number | undefined;
}
