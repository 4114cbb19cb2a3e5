import type { RarezazSessionMode, RarezazShortcut, RarezazWindow } from '#platform/dsl/document/rarezaz.ts';

/**
 * An app's desktop integration: window, menus, tray, shortcuts and badge. The page evaluates and localises the app's
 * declaration into this plain data and keeps the actions; the host reports the user's choice by command id.
 */
export interface RarezazIntegrationModel {
  readonly window?: RarezazWindow | undefined;
  readonly menuBar?: readonly { readonly label: string; readonly items: readonly HostMenuItem[] }[] | undefined;
  readonly tray?: RarezazTrayModel | undefined;
  readonly shortcuts: readonly {
    readonly id: string;
    readonly accelerator: string;
    readonly scope: RarezazShortcut['scope'];
  }[];
  /** The count as a decimal string; empty for no badge. */
  readonly dockBadge: string;
  /** How the document that the page runs presents its sessions. */
  readonly sessions?: RarezazSessionMode | undefined;
  readonly singleInstance?: boolean | undefined;
  readonly launchAtLogin?: boolean | undefined;
  /** The ids of the commands that open a page of the app. They bring its window to the front. */
  readonly showsWindow?: readonly string[] | undefined;
}

export interface RarezazTrayModel {
  /** The name of one of the app's assets. */
  readonly icon?: string | undefined;
  readonly menu?: readonly HostMenuItem[] | undefined;
  /** "toggleWindow" or a command id. */
  readonly click: string;
}

export type HostMenuItem =
  | { readonly separator: true }
  | { readonly label: string; readonly enabled: boolean; readonly items: readonly HostMenuItem[] }
  | {
      /** The command id; absent when the item has no actions. */
      readonly id?: string | undefined;
      readonly label: string;
      readonly accelerator?: string | undefined;
      readonly enabled: boolean;
    };

/** An entry of a context menu that a page requests. */
export type PopupMenuEntry =
  | { readonly separator: true }
  | {
      readonly label: string;
      readonly enabled?: boolean | undefined;
      /** Only used when the page renders the menu itself. */
      readonly danger?: boolean | undefined;
    };

/** The badge count for a number of at least 1 or a string of digits; 0 (no badge) for anything else. */
export function dockBadgeCount(value: unknown): number {
  const count = typeof value === 'string' && /^\s*\d+\s*$/.test(value) ? Number(value) : value;
  return typeof count === 'number' && Number.isFinite(count) && count >= 1 ? Math.floor(count) : 0;
}
