import { existsSync } from 'node:fs';
import { mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { TaskQueue } from '#base/keyed-queue.ts';
import { launcherDeepLink } from '#modules/rarezaz/launcher-format.ts';
import { DEEP_LINK_PROTOCOL } from '#rarezaz/shared/product.ts';
import type { DesktopShell } from '#rarezaz/shell/desktop-shell.ts';
import type { AppStore } from '../apps/app-store.ts';
import type { LauncherRecord } from '../apps/install-records.ts';
import { warnOnFailure } from '../background.ts';
import { launcherDirFor, writeLauncher } from './launcher-files.ts';

/**
 * Gives installed apps an entry in the OS's application menu. A launcher only starts the host with the app's deep link.
 */
export class Launchers {
  readonly #shell: DesktopShell;
  readonly #apps: AppStore;
  readonly #iconsFolder: string;
  /** One change at a time: overlapping ones could pick the same file name, or orphan a launcher. */
  readonly #changes = new TaskQueue();

  constructor(shell: DesktopShell, apps: AppStore, dataDir: string) {
    this.#shell = shell;
    this.#apps = apps;
    this.#iconsFolder = join(dataDir, 'launchers');
  }

  /** Creates the app's launcher, or rewrites the one it has. */
  create(appId: string): Promise<LauncherRecord> {
    return this.#changes.run(() => this.#create(appId));
  }

  /** `known` is the launcher of an app whose install record is already gone. */
  remove(appId: string, known?: LauncherRecord | null): Promise<void> {
    return this.#changes.run(async () => {
      const launcher = known ?? this.#apps.launcher(appId);
      if (launcher) await this.#remove(appId, launcher);
    });
  }

  /** Updates an existing launcher after an install. Never rejects. */
  async refresh(appId: string): Promise<void> {
    await warnOnFailure('[launcher] refresh failed:', () => this.#changes.run(() => this.#refresh(appId)));
  }

  async #create(appId: string): Promise<LauncherRecord> {
    const meta = await this.#apps.rarezazMeta(appId);
    if (!meta) throw new Error('app is not installed');
    if (meta.target !== 'rarezaz') throw new Error('only desktop apps can have a launcher');
    const previousPath = this.#apps.launcher(appId)?.path;
    if (previousPath) await deletePath(previousPath);

    const shell = this.#shell;
    const folder = launcherDirFor(shell.platform, shell.getPath('home'), shell.getPath('appData'));
    for (const path of [folder, this.#iconsFolder]) await mkdir(path, { recursive: true });
    const { name } = meta;
    const link = launcherDeepLink(DEEP_LINK_PROTOCOL, appId);
    const path = await writeLauncher(shell, { appId, name, link, folder, previousPath, icon: this.#icon(appId) });
    this.#apps.setLauncher(appId, { path, name });
    return { path, name };
  }

  async #remove(appId: string, launcher: LauncherRecord): Promise<void> {
    for (const path of [launcher.path, ...Object.values(this.#icon(appId))]) await deletePath(path);
    this.#apps.setLauncher(appId, null);
  }

  async #refresh(appId: string): Promise<void> {
    const launcher = this.#apps.launcher(appId);
    const meta = launcher && (await this.#apps.rarezazMeta(appId));
    if (!launcher || !meta) return;
    if (meta.target !== 'rarezaz') await this.#remove(appId, launcher);
    else if (meta.name !== launcher.name || !existsSync(launcher.path)) await this.#create(appId);
  }

  #icon(appId: string) {
    const stem = join(this.#iconsFolder, encodeURIComponent(appId));
    return { ico: `${stem}.ico`, png: `${stem}.png` };
  }
}

const deletePath = (path: string) =>
  warnOnFailure('[launcher] remove failed:', () => rm(path, { recursive: true, force: true }));
