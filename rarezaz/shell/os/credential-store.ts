import type { AsyncEntry } from '@napi-rs/keyring';
import type { CredentialStore } from '../desktop-shell.ts';
import { sessionBusAddress } from './system.ts';

const SERVICE = 'Kivo Rarezaz';
/** A locked keyring prompts the user to unlock it. Give up if they don't. */
const TIMEOUT_MS = 20_000;

/** The user's keyring, or `undefined` when the session has none. */
export function openCredentialStore(): CredentialStore | undefined {
  if (process.platform === 'linux' && !sessionBusAddress()) return undefined;
  const timeout = () => AbortSignal.timeout(TIMEOUT_MS);
  return {
    get: async name => (await (await entry(name)).getPassword(timeout())) ?? undefined,
    set: async (name, text) => (await entry(name)).setPassword(text, timeout()),
    delete: async name => void (await (await entry(name)).deletePassword(timeout())),
  };
}

async function entry(name: string): Promise<AsyncEntry> {
  const keyring = await import('@napi-rs/keyring');
  // By default the library silently falls back to the kernel keyring, which doesn't persist.
  return new keyring.AsyncEntry(SERVICE, name, { linux: { store: 'secret-service' } });
}
