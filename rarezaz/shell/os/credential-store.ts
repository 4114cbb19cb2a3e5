import { existsSync } from 'node:fs';
import type { AsyncEntry } from '@napi-rs/keyring';
import type { CredentialStore } from '../desktop-shell.ts';

const SERVICE = 'Kivo Rarezaz';
/** A locked store asks the person to open it. One that they leave locked counts as none. */
const PATIENCE_MS = 20_000;

/** The store that the person's login protects, or nothing where this session has none. */
export function openCredentialStore(): CredentialStore | undefined {
  if (process.platform === 'linux' && !hasSessionBus()) return undefined;
  const patience = () => AbortSignal.timeout(PATIENCE_MS);
  return {
    get: async name => (await (await entry(name)).getPassword(patience())) ?? undefined,
    set: async (name, text) => (await entry(name)).setPassword(text, patience()),
    delete: async name => void (await (await entry(name)).deletePassword(patience())),
  };
}

function hasSessionBus(): boolean {
  const { DBUS_SESSION_BUS_ADDRESS, XDG_RUNTIME_DIR } = process.env;
  return Boolean(DBUS_SESSION_BUS_ADDRESS) || (Boolean(XDG_RUNTIME_DIR) && existsSync(`${XDG_RUNTIME_DIR}/bus`));
}

async function entry(name: string): Promise<AsyncEntry> {
  const keyring = await import('@napi-rs/keyring');
  // Left to itself it falls back to the kernel's memory, which forgets, and says that it has kept.
  return new keyring.AsyncEntry(SERVICE, name, { linux: { store: 'secret-service' } });
}
