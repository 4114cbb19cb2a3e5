import { mkdir, mkdtemp, rename, rm, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { PRODUCT_NAME } from '#rarezaz/shared/product.ts';
import { FEED_FILE, sha512OfFile, writeFeed } from '#rarezaz/shell/updates/release-feed.ts';
import { writeAppDir } from './app-dir.ts';
import { writeAppImage } from './app-image.ts';
import type { PackageOptions } from './options.ts';

/** Writes the AppImage and its release feed, and returns their paths. The pages must have been built. */
export async function buildPackage({ settings, privateKey, compression, out }: PackageOptions) {
  const { version } = settings;
  const file = `${PRODUCT_NAME.replaceAll(' ', '-')}-${version}-${process.arch}.AppImage`;
  const paths = { image: join(out, file), feed: join(out, FEED_FILE) };
  await mkdir(out, { recursive: true });
  // Built in a temporary folder and renamed: the previous image may be running, and a failed build must leave it
  // intact.
  const scratch = await mkdtemp(join(out, '.package-'));
  try {
    const appDir = join(scratch, 'AppDir');
    const tempImage = join(scratch, file);
    await writeAppDir(appDir, settings);
    await writeAppImage(tempImage, { appDir, compression, scratch });
    const release = { version, file, size: (await stat(tempImage)).size, sha512: await sha512OfFile(tempImage) };
    await rename(tempImage, paths.image);
    await writeFile(paths.feed, writeFeed(release, privateKey));
    return paths;
  } finally {
    await rm(scratch, { recursive: true, force: true });
  }
}
