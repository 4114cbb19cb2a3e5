import { generateKeyPairSync, type KeyObject } from 'node:crypto';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { readOptions } from './options.ts';

const pem = (key: KeyObject) =>
  key.export({ type: key.type === 'private' ? 'pkcs8' : 'spki', format: 'pem' }).toString();

test('--public-key wins over the signing key, and never lets a private key into the build', () => {
  const [signing, next] = [generateKeyPairSync('ed25519'), generateKeyPairSync('ed25519')];
  const folder = mkdtempSync(join(tmpdir(), 'kivo-keys-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  writeFileSync(join(folder, 'next.pem'), pem(next.privateKey));
  const env = { INIT_CWD: folder, KIVO_UPDATE_PRIVATE_KEY: pem(signing.privateKey) };
  expect(readOptions(['--public-key', 'next.pem'], env).settings.feedPublicKey).toBe(pem(next.publicKey));
  expect(readOptions([], {}).settings.feedPublicKey).toBeUndefined();
});

test.each([
  [['--feed-url', 'http://example.org/'], {}, 'HTTPS'],
  [['--version', '2.0.0-beta'], {}, 'Not a version'],
  [[], { KIVO_UPDATE_PRIVATE_KEY: pem(generateKeyPairSync('x25519').privateKey) }, 'Ed25519'],
  [[], { KIVO_UPDATE_PRIVATE_KEY: 'key.pem' }, 'KIVO_UPDATE_PRIVATE_KEY'],
  [['--public-key', 'missing.pem'], {}, 'missing.pem'],
])('a build that could never update itself is refused (%#)', (args, env, message) => {
  expect(() => readOptions(args, env)).toThrow(message);
});
