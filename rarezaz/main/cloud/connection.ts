// The host's connection to the service: who is signed in, what every request carries, and how failures show.
import { hostname } from 'node:os';
import { Emitter } from '#base/emitter.ts';
import { fieldAt } from '#base/records.ts';
import { withTimeout } from '#base/with-timeout.ts';
import { HOST_VERSION } from '#platform/dsl/compatibility/host-version.ts';
import { readRefusal } from '#platform/runtime/transport/service-refusal.ts';
import type { CloudStatus } from '#rarezaz/shared/cloud.ts';
import { PRODUCT_NAME } from '#rarezaz/shared/product.ts';
import { inBackground } from '../background.ts';
import { CloudError } from '../errors.ts';
import type { DeviceTokenStore } from './device-token.ts';

export interface CloudEvents {
  /** The service no longer talks to this version of the host. */
  'upgrade-required': [{ readonly minHostVersion: string | null }];
  /** The service refused the token, which the host has forgotten since. */
  'auth-lost': [];
}

/** How long signing out waits for a service that says nothing. */
const REVOCATION_LIMIT_MS = 3000;

export class CloudConnection extends Emitter<CloudEvents> {
  /** The service's origin, without a slash at its end. */
  readonly baseUrl: string;
  readonly #tokens: Pick<DeviceTokenStore, 'save'>;
  #token: string | undefined;
  /** Once set, no request leaves until the host starts anew. */
  #upgradeRequired = false;

  constructor(baseUrl: string, tokens: Pick<DeviceTokenStore, 'save'>, token?: string) {
    super();
    this.baseUrl = baseUrl;
    this.#tokens = tokens;
    this.#token = token;
  }

  status(): CloudStatus {
    return { baseUrl: this.baseUrl, loggedIn: this.#token !== undefined, upgradeRequired: this.#upgradeRequired };
  }

  /** The service's page that signs this device in and hands a token back by a link to the host. */
  get loginUrl(): string {
    const { platform } = process;
    return `${this.baseUrl}/rarezaz/connect?${new URLSearchParams({ name: `${hostname()} (${platform})`, platform })}`;
  }

  async setToken(text: string): Promise<CloudStatus> {
    const token = text.trim();
    if (token === '') throw new CloudError('empty token');
    // No request can carry it, so the service would never refuse it, and every call would fail until the person signs out.
    if (/[^\x20-\x7e]/.test(token)) throw new CloudError('invalid token');
    this.#hold(token);
    return this.status();
  }

  logout(): CloudStatus {
    this.#hold(undefined);
    return this.status();
  }

  /** Also has the service revoke the token. Signs out all the same when that fails or takes long. */
  async logoutRemote(): Promise<CloudStatus> {
    const token = this.#token;
    if (token !== undefined) {
      const revocation = this.fetch('/api/rarezaz/device-token/current', { method: 'DELETE' }).catch(() => {});
      await withTimeout(REVOCATION_LIMIT_MS, revocation, undefined);
    }
    // Whoever has signed in meanwhile stays signed in.
    return this.#token === token ? this.logout() : this.status();
  }

  /** Every request to the service leaves here. Answers with any status but 426; it is the caller's to judge. */
  async fetch(path: string, init: RequestInit = {}): Promise<Response> {
    if (this.#upgradeRequired) throw upgradeError(' before it can talk to the cloud');
    const token = this.#token;
    const headers = new Headers(init.headers);
    headers.set('x-kivo-host-version', HOST_VERSION);
    if (token !== undefined) headers.set('Authorization', `Bearer ${token}`);

    const response = await arrived(fetch(this.baseUrl + path, { ...init, headers }));
    if (response.status === 426) {
      this.#upgradeRequired = true;
      const minHostVersion = fieldAt((await readRefusal(response)).body, 'minHostVersion');
      this.emit('upgrade-required', { minHostVersion: typeof minHostVersion === 'string' ? minHostVersion : null });
      throw upgradeError();
    }
    // A late answer speaks of the token that its request carried, and no longer of the one that is held.
    if (response.status === 401 && token !== undefined && token === this.#token) {
      this.logout();
      this.emit('auth-lost');
    }
    return response;
  }

  /** The body of a successful answer. Any other answer fails. */
  async json(path: string, init: RequestInit = {}): Promise<unknown> {
    const headers = new Headers(init.headers);
    if (!headers.has('Content-Type')) headers.set('Content-Type', 'application/json');
    const response = await served(await this.fetch(path, { ...init, headers }));
    return JSON.parse(await arrived(response.text()));
  }

  #hold(token: string | undefined): void {
    this.#token = token;
    inBackground('cloud', this.#tokens.save(token));
  }
}

/** An answer, or the whole of its body. The connection may break before either is there. */
export async function arrived<Part>(part: Promise<Part>): Promise<Part> {
  try {
    return await part;
  } catch (error) {
    throw new CloudError(`network error: ${describeNetworkFailure(error)}`, undefined, 'offline');
  }
}

/** The answer, if the service served the call. */
export async function served(response: Response): Promise<Response> {
  if (response.ok) return response;
  const { error = `HTTP ${response.status}`, code } = await readRefusal(response);
  throw new CloudError(error, response.status, code);
}

/** Stands in for a request that only a signed-in user may make. */
export function refuseSignedOut(): never {
  throw new CloudError('Sign in to Kivo to use this', 401, 'not_signed_in');
}

const upgradeError = (detail = ''): CloudError =>
  new CloudError(`${PRODUCT_NAME} must be updated${detail}`, 426, 'upgrade_required');

function describeNetworkFailure(thrown: unknown): string {
  if (!Error.isError(thrown)) return String(thrown);
  const cause = fieldOf(thrown.cause, 'code') ?? fieldOf(thrown.cause, 'message');
  return cause ? `${thrown.message} (${cause})` : thrown.message;
}

const fieldOf = (cause: unknown, name: string): string | undefined => {
  const value = (cause as Record<string, unknown> | null | undefined)?.[name];
  return typeof value === 'string' && value !== '' ? value : undefined;
};
