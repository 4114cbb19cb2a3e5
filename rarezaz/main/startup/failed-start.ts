import { asDatabaseError } from '#infra/db/statement-errors.ts';
import { PRODUCT_NAME } from '#rarezaz/shared/product.ts';
import type { DesktopShell } from '#rarezaz/shell/desktop-shell.ts';

/** One of the host's folders can't be opened. The user may be able to fix the cause, such as a full disk. */
class FolderError extends Error {
  readonly folder: string;

  constructor(folder: string, cause: unknown) {
    super(asDatabaseError(cause)?.message ?? (cause as Error).message, { cause });
    this.folder = folder;
  }
}

/** Runs `open` and adds the folder to its error. */
export async function inFolder<Opened>(folder: string, open: () => Promise<Opened>): Promise<Opened> {
  try {
    return await open();
  } catch (error) {
    throw new FolderError(folder, error);
  }
}

/** Reports a startup failure and exits. */
export async function endFailedStart(shell: DesktopShell, error: Error, isSmoke: boolean): Promise<never> {
  // Imported lazily: a successful start doesn't need the message catalogs this early.
  const { hostLocale, makeT } = await import('../i18n.ts');
  const t = makeT(hostLocale(shell));
  const message = t('rarezaz.startFailed.title', { product: PRODUCT_NAME });
  const { message: reason } = error;
  const detail =
    error instanceof FolderError ? t('rarezaz.startFailed.detail', { path: error.folder, reason }) : reason;
  console.error(`[host] ${message}. ${detail}`);
  if (!isSmoke) {
    const buttons = [t('rarezaz.startFailed.quit')];
    // Already logged above, so a dialog that can't be shown is ignored.
    await shell.showMessageBox({ kind: 'warning', message, detail, buttons }).catch(() => {});
  }
  return shell.exit(1);
}
