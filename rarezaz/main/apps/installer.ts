import type { InstallResult } from '#rarezaz/shared/installed-app.ts';
import { notAvailable } from '../errors.ts';

/** Installs a package file, without a path one that the person chooses. */
export async function installPackage(_path?: string): Promise<InstallResult> {
  throw notAvailable('installing app packages');
}

/** "latest" installs the published package, any other version the user's own draft. */
export async function installFromCloud(_appId: string, _version: string): Promise<InstallResult> {
  throw notAvailable('installing apps from the service');
}
