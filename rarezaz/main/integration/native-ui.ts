import type { PopupMenuEntry } from '#rarezaz/shared/integration-model.ts';
import type { ShellPage } from '#rarezaz/shell/desktop-shell.ts';
import { notAvailable } from '../errors.ts';

/** Resolves with the place of the chosen entry, or with null. */
export async function popupNativeMenu(_page: ShellPage, _items: readonly PopupMenuEntry[]): Promise<number | null> {
  throw notAvailable('native context menus');
}
