import type { RarezazSessionMode } from '#platform/dsl/document/rarezaz.ts';

export type SessionPickerPlace = 'title-bar' | 'app-toolbar' | 'app-sidebar';

/** Where the session picker is shown; undefined if the window has none. */
export function sessionPickerPlace(
  mode: RarezazSessionMode,
  { isStandalone, hasWindowShell }: { readonly isStandalone: boolean; readonly hasWindowShell: boolean },
): SessionPickerPlace | undefined {
  if (mode === 'hidden') return undefined;
  // A page without a WindowShell has no sidebar, and gets the switcher instead.
  if (mode === 'sidebar' && hasWindowShell) return 'app-sidebar';
  if (!isStandalone) return 'title-bar';
  // In "documents" mode each session has its own window, opened from the native menus.
  return mode === 'documents' ? undefined : 'app-toolbar';
}
