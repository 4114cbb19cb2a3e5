import { createPrivateKey, createPublicKey, type KeyObject } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { parseArgs } from 'node:util';
import type { BuildSettings } from '#base/build-settings.ts';
import { HOST_VERSION } from '#platform/dsl/compatibility/host-version.ts';
import { assertSecureUrl, ReleaseSchema } from '#rarezaz/shell/updates/release-feed.ts';
import { root } from '../setup.js';

export const USAGE = `Usage: npm run package -- [options]

  --cloud-url <url>          the Kivo service
  --download-page <url>      default: <cloud-url>/rarezaz/download
  --feed-url <url>           the folder that serves the feed and the images; default: <cloud-url>/rarezaz/releases
  --public-key <file>        verifies future feeds (Ed25519, PEM); default: that of the private key
  --analytics-app-id <id>    default: none, which leaves usage analytics off
  --version <x.y.z>          default: ${HOST_VERSION}
  --compression <1-22>       the zstd level; default: 15
  --out <folder>             default: dist

KIVO_UPDATE_PRIVATE_KEY holds the key that signs the feed, in PEM. To make one: openssl genpkey -algorithm ed25519`;

export interface PackageOptions {
  readonly settings: BuildSettings & { readonly version: string };
  readonly privateKey: KeyObject | undefined;
  readonly compression: number;
  readonly out: string;
}

const text = { type: 'string' } as const;

/** Throws on a mistake, since a host that ships with a wrong feed URL or key can never update itself. */
export function readOptions(args: string[], env = process.env): PackageOptions {
  const { values } = parseArgs({
    args,
    options: {
      'cloud-url': text,
      'download-page': text,
      'feed-url': text,
      'public-key': text,
      'analytics-app-id': text,
      version: { ...text, default: HOST_VERSION },
      compression: { ...text, default: '15' },
      out: { ...text, default: join(root, 'dist') },
    },
  });
  const { version } = values;
  if (!ReleaseSchema.shape.version.safeParse(version).success) throw new Error(`Not a version: ${version}`);
  // npm runs scripts in the project's folder, but the user's paths are relative to their own.
  const path = (relative: string) => resolve(env.INIT_CWD ?? '', relative);

  const secret = env.KIVO_UPDATE_PRIVATE_KEY;
  const privateKey = secret ? readKey('KIVO_UPDATE_PRIVATE_KEY', () => createPrivateKey(secret)) : undefined;
  const file = values['public-key'];
  // Re-exported, so that a private key's file given by mistake doesn't end up in the image.
  const publicKey = file
    ? readKey(file, () => createPublicKey(readFileSync(path(file))))
    : privateKey && createPublicKey(privateKey);

  const settings = {
    version,
    cloudUrl: secureUrl(values['cloud-url'])?.replace(/\/$/, ''),
    downloadPageUrl: secureUrl(values['download-page']),
    feedUrl: secureUrl(values['feed-url']),
    feedPublicKey: publicKey?.export({ type: 'spki', format: 'pem' }).toString(),
    analyticsAppId: values['analytics-app-id'],
  };
  return { settings, privateKey, compression: Number(values.compression), out: path(values.out) };
}

function readKey(source: string, read: () => KeyObject): KeyObject {
  let key: KeyObject | undefined;
  try {
    key = read();
  } catch {
    // The reasons of OpenSSL and the file system say less than the sentence below.
  }
  if (key?.asymmetricKeyType !== 'ed25519') throw new Error(`${source} doesn't hold an Ed25519 key in PEM`);
  return key;
}

function secureUrl(url: string | undefined): string | undefined {
  if (url !== undefined) assertSecureUrl(new URL(url));
  return url;
}
