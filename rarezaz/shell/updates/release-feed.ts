// The release feed: one signed JSON file for each processor architecture, beside the images. Packaging writes it and
// the update client reads it.
import { createHash, type KeyLike, sign, verify } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { z } from 'zod';
import { parseJson } from '#base/records.ts';

export const FEED_FILE = `release-linux-${process.arch}.json`;

export const ReleaseSchema = z.object({
  version: z.string().regex(/^\d+\.\d+\.\d+$/),
  /** The image's URL, relative to the feed. */
  file: z.string(),
  size: z.int().positive(),
  /** Hexadecimal. */
  sha512: z.string(),
});
export type Release = z.infer<typeof ReleaseSchema>;

const FeedSchema = ReleaseSchema.extend({ signature: z.base64().optional() });

/** The feed's text. Without a key it is unsigned, and no host accepts it. */
export function writeFeed(release: Release, privateKey: KeyLike | undefined): string {
  const signature = privateKey && sign(null, signedBytes(release), privateKey).toString('base64');
  return `${JSON.stringify({ ...release, signature }, null, 2)}\n`;
}

/** Throws unless the feed was signed with the matching private key. */
export function readFeed(text: string, publicKey: KeyLike): Release {
  const feed = FeedSchema.safeParse(parseJson(text));
  if (!feed.success) throw new Error('The release feed is malformed');
  const { signature = '', ...release } = feed.data;
  if (!verify(null, signedBytes(release), publicKey, Buffer.from(signature, 'base64'))) {
    throw new Error('The release feed has no valid signature');
  }
  return release;
}

/** Includes the feed's name, so that one architecture's feed can't be served as another's. */
const signedBytes = ({ version, file, size, sha512 }: Release): Buffer =>
  Buffer.from(JSON.stringify([FEED_FILE, version, file, size, sha512]));

export async function sha512OfFile(path: string): Promise<string> {
  const hash = createHash('sha512');
  for await (const chunk of createReadStream(path)) hash.update(chunk);
  return hash.digest('hex');
}

/** Throws unless the URL is HTTPS, or plain HTTP to this machine. */
export function assertSecureUrl({ protocol, hostname, href }: URL): void {
  const isLoopback = /^(localhost|127(\.\d+){3}|\[::1\])$/.test(hostname);
  if (protocol !== 'https:' && !(protocol === 'http:' && isLoopback)) throw new Error(`Not an HTTPS address: ${href}`);
}
