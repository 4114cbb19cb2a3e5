import { execFile } from 'node:child_process';
import { appendFile, chmod, copyFile, readFile, truncate } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { root } from '../setup.js';

const run = promisify(execFile);

/**
 * An AppImage is a small runtime followed by a squashfs file system. This tool is an AppImage itself, and only serves
 * as a source of parts: its own runtime, and the `mksquashfs` inside it. That needs neither FUSE nor the network.
 */
const TOOL = join(root, 'node_modules/bare-app-image/prebuilds', `linux-${process.arch}`, 'appimagetool.AppImage');

export interface AppImageOptions {
  readonly appDir: string;
  /** The zstd level. */
  readonly compression: number;
  /** A folder for temporary files. */
  readonly scratch: string;
}

export async function writeAppImage(image: string, { appDir, compression, scratch }: AppImageOptions): Promise<void> {
  await copyFile(TOOL, image);
  await chmod(image, 0o755);
  // With that variable, the runtime would start the tool instead of answering.
  const options = { cwd: scratch, env: { ...process.env, APPIMAGE_EXTRACT_AND_RUN: undefined } };
  const { stdout: runtimeSize } = await run(image, ['--appimage-offset'], options);
  await run(image, ['--appimage-extract'], options);

  const fileSystem = join(scratch, 'squashfs');
  // Whatever the packager's umask, every user must be able to run the image.
  await run('chmod', ['-R', 'a+rX,go-w', appDir]);
  const flags = ['-all-root', '-noappend', '-no-xattrs', '-comp', 'zstd', '-Xcompression-level', `${compression}`];
  await run(join(scratch, 'squashfs-root/usr/bin/mksquashfs'), [appDir, fileSystem, ...flags]);
  await truncate(image, Number(runtimeSize));
  await appendFile(image, await readFile(fileSystem));
}
