import { join } from 'node:path';
import { DEFAULT_CLOUD_BASE_URL } from '#rarezaz/shared/product.ts';
import type { DesktopShell } from '#rarezaz/shell/desktop-shell.ts';
import { dataFolder } from '../data-folder.ts';
import { Account } from './account.ts';
import { CloudConnection } from './connection.ts';
import { DeviceTokenStore } from './device-token.ts';
import { type CloudCalls, cloudCalls } from './endpoints.ts';
import { type CloudStreams, cloudStreams } from './stream-endpoints.ts';

/** The host's only client of the service. */
export type CloudClient = CloudConnection & CloudCalls & CloudStreams & { readonly account: Account };

export interface CloudAddress {
  readonly baseUrl: string;
  /** Signs in for this run only. */
  readonly token?: string;
  /** Called when the program is started again, before the host looks for updates. */
  readonly refresh?: () => Promise<void>;
}

/** Starts restoring the device token from the credential store. With `sessionToken`, nothing is stored. */
export function openCloudClient(
  shell: Pick<DesktopShell, 'credentials' | 'getPath'>,
  address = process.env.KIVO_CLOUD_URL || DEFAULT_CLOUD_BASE_URL,
  sessionToken?: string,
): CloudClient {
  const baseUrl = address.replace(/\/$/, '');
  const isStored = sessionToken === undefined;
  const tokens = isStored ? new DeviceTokenStore(shell.credentials, shell.getPath('userData'), baseUrl) : undefined;
  const connection = new CloudConnection(baseUrl, tokens, sessionToken);
  const calls = cloudCalls(connection);
  const account = new Account(isStored ? join(dataFolder(shell), 'account.json') : undefined);
  connection.on('token-changed', () => account.remember(null));
  const me = async () => {
    const user = await calls.me();
    // Null may only mean that the token hasn't been read yet. The user may have signed out during the request.
    if (user && connection.status().loggedIn) account.remember(user);
    return user;
  };
  return Object.assign(connection, calls, cloudStreams(connection), { account, me });
}
