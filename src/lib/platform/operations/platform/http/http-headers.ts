import { ownField } from '#base/records.ts';
import { getContextEnv } from '#infra/request-context.ts';
import { RequestRefused } from './http-hosts.ts';

export interface SecretHeader {
  readonly secretRef: string;
  readonly prefix?: string | undefined;
  readonly suffix?: string | undefined;
}

const HEADER_NAME_RE = /^[A-Za-z0-9!#$%&'*+\-.^_`|~]+$/;

/** Credential headers must come from a secret, never from the app's document. */
const SENSITIVE = new Set(['authorization', 'cookie', 'proxy-authorization', 'x-api-key', 'x-auth-token', 'api-key']);

const CONNECTION_LEVEL = new Set([
  ...['connection', 'content-length', 'host', 'keep-alive', 'proxy-authenticate', 'te', 'trailer'],
  ...['transfer-encoding', 'upgrade'],
]);

export function buildHeaders(plain: Readonly<Record<string, string>>): Headers {
  const headers = new Headers();
  for (const [name, value] of Object.entries(plain)) {
    assertHeaderName(name);
    if (SENSITIVE.has(name.toLowerCase())) {
      throw new RequestRefused(`plain header '${name}' is not allowed; use secretHeaders with a secretRef`);
    }
    assertNotConnectionLevel(name);
    setHeader(headers, name, value);
  }
  return headers;
}

export function applySecretHeaders(
  headers: Headers,
  secretHeaders: Readonly<Record<string, SecretHeader>>,
  declaredRefs: readonly string[],
): void {
  for (const [name, { secretRef, prefix = '', suffix = '' }] of Object.entries(secretHeaders)) {
    assertHeaderName(name);
    assertNotConnectionLevel(name);
    if (!declaredRefs.includes(secretRef)) {
      throw new RequestRefused(`secretRef '${secretRef}' is not listed in env runtime.secretsRefs`);
    }
    setHeader(headers, name, prefix + readAppSecret(secretRef) + suffix);
  }
}

function assertHeaderName(name: string): void {
  if (!HEADER_NAME_RE.test(name)) throw new RequestRefused(`invalid header name '${name}'`);
}

function assertNotConnectionLevel(name: string): void {
  if (CONNECTION_LEVEL.has(name.toLowerCase())) throw new RequestRefused(`header '${name}' is not allowed`);
}

function setHeader(headers: Headers, name: string, value: string): void {
  try {
    headers.set(name, value);
  } catch {
    // The error from `Headers` quotes the value, which may be a secret.
    throw new RequestRefused(`header '${name}' has a value that can't be sent`);
  }
}

function readAppSecret(ref: string): string {
  const variable = `KIVO_APP_SECRET_${ref.replace(/[^A-Za-z0-9]/g, '_').toUpperCase()}`;
  const fromContext = ownField(getContextEnv() ?? {}, variable);
  const secret = typeof fromContext === 'string' ? fromContext : process.env[variable];
  if (!secret) throw new RequestRefused(`secretRef '${ref}' is configured but ${variable} is not set`);
  return secret;
}
