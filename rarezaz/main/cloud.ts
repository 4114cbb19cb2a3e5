import { DEFAULT_CLOUD_BASE_URL } from '../shared/product.ts';
import type { DesktopShell } from '../shell/desktop-shell.ts';
import { type CloudCalls, cloudCalls } from './cloud-calls.ts';
import { CloudConnection } from './cloud-connection.ts';
import { type CloudStreams, cloudStreams } from './cloud-streams.ts';
import { DeviceTokenStore } from './device-token.ts';

/** The host's one client of the service. Nothing else in the host talks to it. */
export type CloudClient = CloudConnection & CloudCalls & CloudStreams;

/** With the token of the last sign-in, if this desktop could keep it. */
export async function openCloudClient(
  shell: Pick<DesktopShell, 'credentials' | 'getPath'>,
  address = process.env.KIVO_CLOUD_URL || DEFAULT_CLOUD_BASE_URL,
): Promise<CloudClient> {
  const baseUrl = address.replace(/\/$/, '');
  const tokens = new DeviceTokenStore(shell.credentials, shell.getPath('userData'), baseUrl);
  const connection = new CloudConnection(baseUrl, tokens, await tokens.load());
  return Object.assign(connection, cloudCalls(connection), cloudStreams(connection));
}
