import type { AppStore } from '../apps/apps.ts';
import type { LauncherRecord } from '../apps/install-records.ts';
import { notAvailable } from '../errors.ts';

/** Entries for installed apps in the desktop's own menus. */
export class Launchers {
  readonly #apps: AppStore;

  constructor(apps: AppStore) {
    this.#apps = apps;
  }

  async create(_appId: string): Promise<LauncherRecord> {
    throw notAvailable('launchers of apps');
  }

  /** `known` is the record of an app that is already gone. */
  async remove(appId: string, known = this.#apps.launcher(appId)): Promise<void> {
    if (known) throw notAvailable('launchers of apps');
  }

  /** Brings an existing launcher in line with its app after an install. */
  async refresh(_appId: string): Promise<void> {}
}
