import { installLocalRuntime, type LocalRuntime } from '#infra/control-plane/local/local-runtime.ts';
import { DiskReserve } from '#infra/storage/disk-reserve.ts';
import type { UserViewer } from '#modules/auth/viewer.ts';
import { getAppProcesses } from '#platform/operations/app-data/app-processes.ts';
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
  /** Stops long work on apps' data, so that the last small writes needn't wait for it. */
  stopLongWork(): Promise<void>;
  /** Aborts running operations and closes the database. */
  close(): Promise<void>;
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
  const stopLongWork = async () => getAppProcesses()?.close();
  const close = async () => {
    runners.close();
    await stopLongWork();
    local.close();
    // A start on a full disk has shrunk it.
    await new DiskReserve(dataDir).fill();
  };
  try {
    const device = await findOrAddDeviceUser(await loadOrCreateDeviceId(dataDir));
    return { dataDir, local, ...device, runners, stopLongWork, close };
  } catch (error) {
    await close();
    throw error;
  }
}
