import { installLocalRuntime, type LocalRuntime } from '#infra/control-plane/local/local-runtime.ts';
import type { UserViewer } from '#modules/auth/viewer.ts';
import type { DesktopShell } from '#rarezaz/shell/desktop-shell.ts';
import type { CloudClient } from '../cloud/cloud.ts';
import { dataFolder } from '../data-folder.ts';
import { AppRunners } from './app-runners.ts';
import { findOrAddDeviceUser, loadOrCreateDeviceId } from './device-identity.ts';
import { createRarezazOpExecutor } from './op-executor.ts';

/** The local platform: database, file storage and the apps' runners. */
export interface RarezazRuntime {
  readonly dataDir: string;
  readonly local: LocalRuntime;
  /** The device user, who owns all local apps. */
  readonly viewer: UserViewer;
  readonly firstRun: boolean;
  readonly runners: AppRunners;
  /** Aborts running operations and closes the database. */
  close(): void;
}

/** Starts the local platform and installs its database, storage and control plane as the process-wide defaults. */
export async function bootRarezazRuntime(
  shell: Pick<DesktopShell, 'getPath' | 'startChildProcess'>,
  cloud: Pick<CloudClient, 'dispatchPlatformOp' | 'nameSessionText'>,
): Promise<RarezazRuntime> {
  const dataDir = dataFolder(shell);
  const runners = new AppRunners(() => createRarezazOpExecutor(shell));
  const local = await installLocalRuntime({
    dataDir,
    executor: runners,
    cloud: {
      dispatchPlatformOp: (method, params, { appId, sessionId }) =>
        cloud.dispatchPlatformOp(method, params, { appId, sessionId }),
      nameSessionText: text => cloud.nameSessionText(text),
    },
  });
  const close = () => {
    runners.close();
    local.close();
  };
  try {
    const device = await findOrAddDeviceUser(await loadOrCreateDeviceId(dataDir));
    return { dataDir, local, ...device, runners, close };
  } catch (error) {
    close();
    throw error;
  }
}
