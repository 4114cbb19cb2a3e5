import type { RarezazSessionMode } from '#platform/dsl/document/rarezaz.ts';

export type SessionPickerPlace = 'title-bar' | 'app-toolbar' | 'app-sidebar';

/** Where a person chooses among an app's sessions; undefined where the window offers no choice. */
export function sessionPickerPlace(mode: RarezazSessionMode, isStandalone: boolean): SessionPickerPlace | undefined {
  if (mode === 'hidden') return undefined;
  if (mode === 'sidebar') return 'app-sidebar';
  if (!isStandalone) return 'title-bar';
  // With a window for each session, the host's menus open the others.
  return mode === 'documents' ? undefined : 'app-toolbar';
}
