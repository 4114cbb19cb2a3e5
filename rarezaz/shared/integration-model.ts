import type { RarezazSessionMode, RarezazShortcut, RarezazWindow } from '#platform/dsl/document/rarezaz.ts';

/**
 * What an app wants of the desktop around its window. Its page evaluates and translates the app's declaration into this
 * plain record, and keeps the actions: what the user picks comes back to it by command id.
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
  /** The count in decimal digits; empty for none. */
  readonly dockBadge: string;
  readonly sessions?: RarezazSessionMode | undefined;
  readonly singleInstance?: boolean | undefined;
  readonly launchAtLogin?: boolean | undefined;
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
      /** The command; absent when the item has no actions. */
      readonly id?: string | undefined;
      readonly label: string;
      readonly accelerator?: string | undefined;
      readonly enabled: boolean;
    };

/** An entry of a context menu that a page asks for. */
export type PopupMenuEntry =
  | { readonly separator: true }
  | {
      readonly label: string;
      readonly enabled?: boolean | undefined;
      /** For pages that draw the menu themselves. */
      readonly danger?: boolean | undefined;
    };

/** The count that a badge value stands for: a number of at least 1, or a text of digits. All else is no badge. */
export function dockBadgeCount(value: unknown): number {
  const count = typeof value === 'string' && /^\s*\d+\s*$/.test(value) ? Number(value) : value;
  return typeof count === 'number' && Number.isFinite(count) && count >= 1 ? Math.floor(count) : 0;
}
