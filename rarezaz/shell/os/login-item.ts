import { existsSync } from 'node:fs';
import { mkdir, rm, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { desktopEntryExec, launcherRarezazEntry } from '#modules/rarezaz/launcher-format.ts';
import type { LoginItem } from '../desktop-shell.ts';
import { autostartPath, type Program } from './desktop-entries.ts';

/** The login item as a desktop entry in the user's autostart folder. */
export function autostartEntry({ appName, startCommand, icon }: Program): LoginItem | undefined {
  // A host with its own data folder must not change what starts at the user's login.
  if (process.platform !== 'linux' || process.env.KIVO_RAREZAZ_DATA_DIR) return undefined;
  const path = autostartPath(appName);
  return {
    // An entry that the user has switched off in the desktop's settings counts too, so that it isn't overwritten.
    read: async () => ({ opensAtLogin: existsSync(path), wasOpenedAtLogin: false }),
    async set(item) {
      if (!item) return rm(path, { force: true });
      const exec = desktopEntryExec([...startCommand, ...item.args]);
      await mkdir(dirname(path), { recursive: true });
      await writeFile(path, launcherRarezazEntry({ name: appName, exec, iconPath: icon }));
    },
  };
}
