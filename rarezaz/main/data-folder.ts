import { join } from 'node:path';
import type { DesktopShell } from '#rarezaz/shell/desktop-shell.ts';

/** The directory of installed apps and their data. */
export const dataFolder = (shell: Pick<DesktopShell, 'getPath'>): string =>
  process.env.KIVO_RAREZAZ_DATA_DIR || join(shell.getPath('userData'), 'kivo-data');
