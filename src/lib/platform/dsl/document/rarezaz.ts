// What a desktop app declares about itself: window, menus, tray, shortcuts, badge, permissions, sessions.
import { z } from 'zod';
import { ActionList } from '../primitives/actions.ts';
import { LocalizableString } from '../primitives/localizable.ts';

export const RarezazSizeSchema = z.object({
  w: z.int().min(200).max(10_000),
  h: z.int().min(150).max(10_000),
});

export const RarezazWindowSchema = z.object({
  /** Absent means "native". */
  titleBar: z.enum(['native', 'inset', 'overlay']).optional(),
  initial: RarezazSizeSchema.optional(),
  min: RarezazSizeSchema.optional(),
  /** A translucent material, on macOS only. */
  vibrancy: z.enum(['sidebar', 'under-window']).nullable().optional(),
  resizable: z.boolean().optional(),
  remember: z.boolean().optional(),
});
export type RarezazWindow = z.infer<typeof RarezazWindowSchema>;

export const Accelerator = z
  .string()
  .min(1)
  .max(64)
  .regex(/^[A-Za-z0-9+\-\s]+$/, {
    error: 'accelerator must be a key accelerator of the desktop shell, such as CmdOrCtrl+Shift+K',
  });

export interface RarezazSeparator {
  separator: true;
}

export interface RarezazMenuEntry {
  label: LocalizableString;
  accelerator?: string | undefined;
  /** A bare expression over the app's state. Absent, or a true value, enables the item. */
  enabled?: string | undefined;
  actions?: ActionList | undefined;
  /** A submenu; the entry's own actions are then ignored. */
  items?: RarezazMenuItem[] | undefined;
}

export type RarezazMenuItem = RarezazSeparator | RarezazMenuEntry;

const MenuItems: z.ZodType<RarezazMenuItem[]> = z.lazy(() => z.array(RarezazMenuItemSchema).max(64));

export const RarezazMenuItemSchema: z.ZodType<RarezazMenuItem> = z.union([
  z.object({ separator: z.literal(true) }),
  z.object({
    label: LocalizableString,
    accelerator: Accelerator.optional(),
    enabled: z.string().optional(),
    actions: ActionList.optional(),
    items: MenuItems.optional(),
  }),
]);

export const RarezazMenuSchema = z.array(z.object({ label: LocalizableString, items: MenuItems })).max(12);

export const RarezazTraySchema = z.object({
  /** The exact name of an app asset. */
  icon: z.string().optional(),
  menu: MenuItems.optional(),
  /** Absent means "toggleWindow". */
  clickAction: z.union([z.literal('toggleWindow'), ActionList]).optional(),
});
export type RarezazTray = z.infer<typeof RarezazTraySchema>;

/** As in the tray, actions that `navigate` to a page also bring the window to the front. */
export const RarezazShortcutSchema = z.object({
  accelerator: Accelerator,
  /** "window": only while the app's window has the focus; "global": anywhere in the system. */
  scope: z.enum(['window', 'global']),
  actions: ActionList,
});
export type RarezazShortcut = z.infer<typeof RarezazShortcutSchema>;

/** "picked" covers what the user picked in a dialog or dropped on the app. */
export const RAREZAZ_FS_SCOPES = ['picked', 'home', 'documents', 'downloads'] as const;
export type RarezazFsScope = (typeof RAREZAZ_FS_SCOPES)[number];

const FsScopes = z.array(z.enum(RAREZAZ_FS_SCOPES)).optional();

export const RarezazPermissionsSchema = z.object({
  fs: z.object({ read: FsScopes, write: FsScopes }).optional(),
  clipboard: z.boolean().optional(),
  shell: z.boolean().optional(),
  notifications: z.boolean().optional(),
  network: z.boolean().optional(),
});
export type RarezazPermissions = z.infer<typeof RarezazPermissionsSchema>;

export const RAREZAZ_SESSION_MODES = ['hidden', 'switcher', 'sidebar', 'documents'] as const;
export type RarezazSessionMode = (typeof RAREZAZ_SESSION_MODES)[number];

export const AppRarezazSchema = z.object({
  window: RarezazWindowSchema.optional(),
  menuBar: RarezazMenuSchema.optional(),
  tray: RarezazTraySchema.optional(),
  shortcuts: z.array(RarezazShortcutSchema).max(32).optional(),
  /** An expression or template; a number of at least 1 is shown on the dock icon, anything else clears it. */
  dockBadge: z.string().optional(),
  permissions: RarezazPermissionsSchema.optional(),
  /** Absent: "hidden" where `session.mode` is "single", else "switcher". */
  sessions: z.enum(RAREZAZ_SESSION_MODES).optional(),
  /** False lets each opening make another window; absent means true. */
  singleInstance: z.boolean().optional(),
  launchAtLogin: z.boolean().optional(),
});
export type AppRarezaz = z.infer<typeof AppRarezazSchema>;

/** How the app's windows present its sessions. */
export function resolveSessionsMode(
  rarezaz: Pick<AppRarezaz, 'sessions'> | null | undefined,
  sessionMode: string | null | undefined,
): RarezazSessionMode {
  return rarezaz?.sessions ?? (sessionMode === 'single' ? 'hidden' : 'switcher');
}
