import { PRODUCT_NAME } from '#rarezaz/shared/product.ts';
import type { DesktopShell } from '#rarezaz/shell/desktop-shell.ts';

/** What the host keeps in a folder can't be opened. The person may be able to mend that: a full disk, say. */
class FolderError extends Error {
  readonly folder: string;

  constructor(folder: string, cause: unknown) {
    super((cause as Error).message, { cause });
    this.folder = folder;
  }
}

/** Names the folder in a failure to open what lies in it. */
export async function inFolder<Opened>(folder: string, open: () => Promise<Opened>): Promise<Opened> {
  try {
    return await open();
  } catch (error) {
    throw new FolderError(folder, error);
  }
}

/** Says why the host can't start, and ends it. */
export async function endFailedStart(shell: DesktopShell, error: Error, isSmoke: boolean): Promise<never> {
  // All texts in all languages, which a start that succeeds has no use for yet.
  const { hostLocale, makeT } = await import('../i18n.ts');
  const t = makeT(hostLocale(shell));
  const message = t('rarezaz.startFailed.title', { product: PRODUCT_NAME });
  const { message: reason } = error;
  const detail =
    error instanceof FolderError ? t('rarezaz.startFailed.detail', { path: error.folder, reason }) : reason;
  console.error(`[host] ${message}. ${detail}`);
  if (!isSmoke) {
    const buttons = [t('rarezaz.startFailed.quit')];
    await shell.showMessageBox({ kind: 'warning', message, detail, buttons }).catch(() => {});
  }
  return shell.exit(1);
}
