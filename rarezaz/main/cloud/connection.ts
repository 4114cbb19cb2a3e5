// The HTTP layer of the cloud client: the device token, common headers and error mapping.

import { hostname } from 'node:os';
import { MINUTE_MS } from '#base/durations.ts';
import { Emitter } from '#base/emitter.ts';
import { fieldAt, textOf } from '#base/records.ts';
import { withTimeout } from '#base/with-timeout.ts';
import { hasTooManyValues } from '#infra/json-size.ts';
import { limitResponse } from '#infra/limited-body.ts';
import { HOST_VERSION } from '#platform/dsl/compatibility/host-version.ts';
import { readRefusal } from '#platform/runtime/transport/service-refusal.ts';
import type { CloudStatus } from '#rarezaz/shared/cloud.ts';
import { HOST_VERSION_HEADER, PRODUCT_NAME } from '#rarezaz/shared/product.ts';
import { inBackground } from '../background.ts';
import { CloudError } from '../errors.ts';
import type { DeviceTokenStore } from './device-token.ts';

export interface CloudEvents {
  /** The service rejects this host version (HTTP 426). */
  'upgrade-required': [{ readonly minHostVersion: string | null }];
  /** The service rejected the token (HTTP 401), and the host has signed out. */
  'auth-lost': [];
  /** The user signed in or out. */
  'token-changed': [];
  /** The token of an earlier run has been read from the credential store. */
  'token-restored': [];
}

/** Signing out waits at most this long for the service to revoke the token. */
const REVOCATION_TIMEOUT_MS = 3000;
/** Far more than any reply but a package needs. */
const MAX_REPLY_BYTES = 64 * 1024 * 1024;
const MAX_ERROR_BYTES = 1024 * 1024;
const SIGN_IN_WINDOW_MS = 15 * MINUTE_MS;
const NEVER = Number.NEGATIVE_INFINITY;

export class CloudConnection extends Emitter<CloudEvents> {
  /** The service's origin, without a trailing slash. */
  readonly baseUrl: string;
  /** Resolves once the credential store has answered, which waits for the user if their keyring is locked. */
  readonly tokenLoaded: Promise<void>;
  readonly #tokens: DeviceTokenStore | undefined;
  #token: string | undefined;
  #hasTokenChanged = false;
  /** Once set, every request fails until the host restarts. */
  #upgradeRequired = false;
  #signInStartedAt = NEVER;

  constructor(baseUrl: string, tokens: DeviceTokenStore | undefined, token?: string) {
    super();
    this.baseUrl = baseUrl;
    this.#tokens = tokens;
    this.#token = token;
    this.tokenLoaded = this.#restoreToken();
  }

  async #restoreToken(): Promise<void> {
    const token = await this.#tokens?.load();
    // Don't undo a sign-in or sign-out that happened in the meantime.
    if (token === undefined || this.#hasTokenChanged) return;
    this.#token = token;
    this.emit('token-restored');
  }

  status(): CloudStatus {
    return { baseUrl: this.baseUrl, loggedIn: this.#token !== undefined, upgradeRequired: this.#upgradeRequired };
  }

  /** Throws if nobody is signed in. */
  async requireSignIn(): Promise<void> {
    await this.#tokenRead();
    if (this.#token === undefined) throw new CloudError('Sign in to Kivo to use this', 401, 'not_signed_in');
  }

  /** Until the credential store has answered, the user only looks signed out. */
  async #tokenRead(): Promise<void> {
    if (this.#token === undefined) await this.tokenLoaded;
  }

  /**
   * Returns the URL of the sign-in page for the caller to open. The page returns a device token through a deep link.
   */
  startSignIn(): string {
    this.#signInStartedAt = Date.now();
    const { platform } = process;
    return `${this.baseUrl}/rarezaz/connect?${new URLSearchParams({ name: `${hostname()} (${platform})`, platform })}`;
  }

  /** Whether the user has just asked to sign in on this device. */
  get awaitsSignInLink(): boolean {
    return Date.now() - this.#signInStartedAt <= SIGN_IN_WINDOW_MS;
  }

  async setToken(text: string): Promise<CloudStatus> {
    const token = text.trim();
    if (token === '') throw new CloudError('empty token');
    // Not a valid header value: every fetch would throw, and no 401 would ever clear the token.
    if (/[^\x20-\x7e]/.test(token)) throw new CloudError('invalid token');
    this.#signInStartedAt = NEVER;
    this.#storeToken(token);
    return this.status();
  }

  logout(): CloudStatus {
    this.#storeToken(undefined);
    return this.status();
  }

  /** Signs out and revokes the token in the service. Signs out locally even if that fails or times out. */
  async logoutRemote(): Promise<CloudStatus> {
    const token = this.#token;
    if (token !== undefined) {
      const revocation = this.fetch('/api/rarezaz/device-token/current', { method: 'DELETE' }).catch(error =>
        console.warn('[cloud] could not revoke the token:', error.message),
      );
      await withTimeout(REVOCATION_TIMEOUT_MS, revocation, undefined);
    }
    // Don't undo a sign-in that happened during the request.
    return this.#token === token ? this.logout() : this.status();
  }

  /**
   * Sends a request to the service. Throws on network errors and 426; the caller handles every other status. The body
   * fails once it is longer than `maxBytes`.
   */
  async fetch(path: string, init: RequestInit = {}, maxBytes = MAX_REPLY_BYTES): Promise<Response> {
    if (this.#upgradeRequired) throw upgradeError(' before it can talk to the cloud');
    await this.#tokenRead();
    const token = this.#token;
    const headers = new Headers(init.headers);
    headers.set(HOST_VERSION_HEADER, HOST_VERSION);
    if (token !== undefined) headers.set('Authorization', `Bearer ${token}`);

    const reply = await mapNetworkError(fetch(this.baseUrl + path, { ...init, headers }));
    const response = limitResponse(reply, reply.ok ? maxBytes : MAX_ERROR_BYTES, replyTooLarge);
    if (response.status === 426) {
      this.#upgradeRequired = true;
      const minHostVersion = fieldAt((await readRefusal(response)).body, 'minHostVersion');
      this.emit('upgrade-required', { minHostVersion: typeof minHostVersion === 'string' ? minHostVersion : null });
      throw upgradeError();
    }
    // Ignore a late 401 for a token that has been replaced since.
    if (response.status === 401 && token !== undefined && token === this.#token) {
      this.logout();
      this.emit('auth-lost');
    }
    return response;
  }

  /** Returns the parsed body of a 2xx response; throws a `CloudError` otherwise. */
  async json(path: string, init: RequestInit = {}): Promise<unknown> {
    const headers = new Headers(init.headers);
    if (!headers.has('Content-Type')) headers.set('Content-Type', 'application/json');
    return readJson(await ensureOk(await this.fetch(path, { ...init, headers })));
  }

  #storeToken(token: string | undefined): void {
    this.#token = token;
    this.#hasTokenChanged = true;
    if (this.#tokens) inBackground('cloud', this.#tokens.save(token));
    this.emit('token-changed');
  }
}

export async function readJson(response: Response): Promise<unknown> {
  const text = await mapNetworkError(response.text());
  if (hasTooManyValues(text)) throw replyTooLarge();
  try {
    return JSON.parse(text);
  } catch {
    // For example, the sign-in page of a public Wi-Fi.
    throw unreadableReply(text.slice(0, 100));
  }
}

/** The reason only goes to the log. */
export function unreadableReply(reason: string): CloudError {
  console.warn('[cloud] unexpected reply:', reason);
  return new CloudError(`The Kivo service sent a reply that ${PRODUCT_NAME} can't read`, undefined, 'invalid_reply');
}

/** Maps a failed `fetch` or body read to a `CloudError` with the code "offline". */
export async function mapNetworkError<T>(pending: Promise<T>): Promise<T> {
  try {
    return await pending;
  } catch (error) {
    if (error instanceof CloudError) throw error;
    throw new CloudError(`network error: ${describeNetworkFailure(error)}`, undefined, 'offline');
  }
}

/** Throws the service's error for a non-2xx response. */
export async function ensureOk(response: Response): Promise<Response> {
  if (response.ok) return response;
  const { error = `HTTP ${response.status}`, code } = await readRefusal(response);
  throw new CloudError(error, response.status, code);
}

const replyTooLarge = (): CloudError =>
  new CloudError(`The Kivo service sent more data than ${PRODUCT_NAME} can take`, undefined, 'reply_too_large');

const upgradeError = (detail = ''): CloudError =>
  new CloudError(`${PRODUCT_NAME} must be updated${detail}`, 426, 'upgrade_required');

function describeNetworkFailure(thrown: unknown): string {
  if (!Error.isError(thrown)) return String(thrown);
  // Not `fieldAt`: the cause is an `Error`, and a `DOMException` inherits both fields.
  const { code, message } = (thrown.cause ?? {}) as Record<string, unknown>;
  const cause = textOf(code) || textOf(message);
  return cause ? `${thrown.message} (${cause})` : thrown.message;
}
