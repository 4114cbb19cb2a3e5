// What the user can do about a damaged or missing database. Nothing is deleted: the old files are kept beside the new.
import { existsSync, readdirSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { asDatabaseError, DATABASE_DAMAGED } from '#infra/db/statement-errors.ts';
import type { DesktopShell } from '#rarezaz/shell/desktop-shell.ts';

const DATABASE = 'data.db';

/**
 * "damaged" can't be opened at all, "missing" is gone or empty although apps are installed, and "partly" could not be
 * read somewhere while the host ran.
 */
type Loss = 'damaged' | 'missing' | 'partly';

/** Opens the data in the folder. If it is lost, the user decides whether the host starts anew or quits. */
export async function openOrStartAnew<Data>(
  shell: DesktopShell,
  folder: string,
  open: () => Promise<Data>,
): Promise<Data> {
  // Before SQLite sees the files: next to an empty database, it deletes the log that may still hold the data.
  const loss = isMissing(folder) ? 'missing' : existsSync(damageMark(folder)) && 'partly';
  if (loss) await askUser(shell, folder, loss);
  try {
    return await open();
  } catch (error) {
    if (asDatabaseError(error)?.code !== DATABASE_DAMAGED) throw error;
    await askUser(shell, folder, 'damaged');
    return open();
  }
}

/** Makes the next start ask what happens to the damaged data. */
export function rememberDamage(folder: string): void {
  try {
    writeFileSync(damageMark(folder), '', { mode: 0o600 });
  } catch (error) {
    console.warn('[data] could not note the damage:', (error as Error).message);
  }
}

const damageMark = (folder: string) => join(folder, 'damaged');

function isMissing(folder: string): boolean {
  if (statSync(join(folder, DATABASE), { throwIfNoEntry: false })?.size) return false;
  const records = join(folder, 'installs');
  return existsSync(records) && readdirSync(records).some(name => name.endsWith('.json'));
}

/** Resolves once the data may be opened. Moves it aside if the user wants to start anew, and exits if they quit. */
async function askUser(shell: DesktopShell, folder: string, loss: Loss): Promise<void> {
  // Imported lazily: other starts don't need the message catalogs this early.
  const { hostLocale, makeT } = await import('../i18n.ts');
  const t = makeT(hostLocale(shell));
  const message = t(`rarezaz.lostData.${loss}.title`);
  const detail = t(`rarezaz.lostData.${loss}.detail`, { path: join(folder, DATABASE) });
  // The first button has the focus, and a stray Enter must not put the data aside.
  const choices = loss === 'partly' ? (['quit', 'goOn', 'startAnew'] as const) : (['quit', 'startAnew'] as const);
  const buttons = choices.map(name => t(`rarezaz.lostData.${name}`));
  const box = { kind: 'warning', message, detail, buttons, cancelButton: 0 } as const;
  const choice = choices[await shell.showMessageBox(box).catch(() => -1)];
  if (choice === 'quit') shell.exit(0);
  if (choice === undefined) {
    // This desktop has no dialogs. The log names the damage, and what can be read stays open.
    if (loss !== 'partly') throw new Error(detail);
    console.warn(`[data] ${detail}`);
    return;
  }
  if (choice === 'startAnew') setAside(folder);
  rmSync(damageMark(folder), { force: true });
}

/** Renames the database and its log files alike, so that SQLite's tools can still recover what they hold. */
function setAside(folder: string): void {
  const time = new Date().toISOString().replaceAll(':', '-');
  // The database goes last: if the host is killed before that, the next start asks again.
  for (const suffix of ['-wal', '-shm', '']) {
    const path = join(folder, DATABASE + suffix);
    if (existsSync(path)) renameSync(path, join(folder, `old-data-${time}.db${suffix}`));
  }
}
