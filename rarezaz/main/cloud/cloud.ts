import { DEFAULT_CLOUD_BASE_URL } from '#rarezaz/shared/product.ts';
import type { DesktopShell } from '#rarezaz/shell/desktop-shell.ts';
import { CloudConnection } from './connection.ts';
import { DeviceTokenStore } from './device-token.ts';
import { type CloudCalls, cloudCalls } from './endpoints.ts';
import { type CloudStreams, cloudStreams } from './stream-endpoints.ts';

/** The host's only client of the service. */
export type CloudClient = CloudConnection & CloudCalls & CloudStreams;

export interface CloudAddress {
  readonly baseUrl: string;
  /** Signs in for this run only. */
  readonly token?: string;
  /** Called when the program is started again, before the host looks for updates. */
  readonly refresh?: () => Promise<void>;
}

/** Starts restoring the device token from the credential store. With `sessionToken`, that store is never used. */
export function openCloudClient(
  shell: Pick<DesktopShell, 'credentials' | 'getPath'>,
  address = process.env.KIVO_CLOUD_URL || DEFAULT_CLOUD_BASE_URL,
  sessionToken?: string,
): CloudClient {
  const baseUrl = address.replace(/\/$/, '');
  const tokens =
    sessionToken === undefined
      ? new DeviceTokenStore(shell.credentials, shell.getPath('userData'), baseUrl)
      : undefined;
  const connection = new CloudConnection(baseUrl, tokens, sessionToken);
  return Object.assign(connection, cloudCalls(connection), cloudStreams(connection));
}
