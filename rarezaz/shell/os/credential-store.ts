import { execFile } from 'node:child_process';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';
import type { CredentialStore } from '../desktop-shell.ts';
import { sessionBusAddress } from './system.ts';

const SERVICE = 'Kivo Rarezaz';
/** A locked keyring prompts the user to unlock it. Give up if they don't. */
const TIMEOUT_MS = 60_000;

/** The user's keyring, or `undefined` when the session has none. */
export function openCredentialStore(): CredentialStore | undefined {
  if (process.platform === 'linux' && !sessionBusAddress()) return undefined;
  return {
    get: async name => (await callKeyring('getPassword', name)) || undefined,
    set: async (name, text) => void (await callKeyring('setPassword', name, text)),
    delete: async name => void (await callKeyring('deletePassword', name)),
  };
}

// By default the library silently falls back to the kernel keyring, which doesn't persist.
const CHILD_PROGRAM = `
  const [library, method, name, ...args] = JSON.parse(fs.readFileSync(0, 'utf8'));
  setTimeout(() => process.kill(process.pid, 'SIGKILL'), ${TIMEOUT_MS}).unref();
  Promise.try(() => new (require(library).AsyncEntry)('${SERVICE}', name, { linux: { store: 'secret-service' } }))
    .then(entry => entry[method](...args))
    .then(result => process.stdout.write(String(result ?? '')))
    .catch(error => { process.exitCode = 1; process.stderr.write(error.message); });
`;

/**
 * Runs in a child process, because the library blocks the event loop while it connects to a hung keyring, and keeps
 * the process from exiting while the unlock prompt is open. Secrets go through stdin, since arguments are public.
 */
async function callKeyring(
  method: 'getPassword' | 'setPassword' | 'deletePassword',
  ...args: string[]
): Promise<string> {
  const library = fileURLToPath(import.meta.resolve('@napi-rs/keyring'));
  const running = promisify(execFile)(process.execPath, ['--input-type=commonjs', '-e', CHILD_PROGRAM]);
  // A child that has failed reports that through `running`.
  running.child.stdin?.on('error', () => {}).end(JSON.stringify([library, method, ...args]));
  const { stdout } = await running.catch(({ stderr }) => {
    throw new Error(stderr || 'the keyring did not answer');
  });
  return stdout;
}
