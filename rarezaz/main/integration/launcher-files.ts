// Writes a launcher in each OS's format: an app bundle, a Start-menu shortcut or a desktop entry.
import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { chmod, mkdir, writeFile } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { promisify } from 'node:util';
import {
  buildIcns,
  buildIco,
  desktopEntryExec,
  ICNS_PNG_TYPES,
  type IconFrame,
  launcherBundleId,
  launcherFileName,
  launcherIconSvg,
  launcherInfoPlist,
  launcherRarezazEntry,
  launcherShellScript,
} from '#modules/rarezaz/launcher-format.ts';
import { HOST_BUNDLE_ID } from '#rarezaz/shared/product.ts';
import type { DesktopShell } from '#rarezaz/shell/desktop-shell.ts';
import { warnOnFailure } from '../background.ts';

export interface LauncherRequest {
  readonly appId: string;
  /** The app's display name. */
  readonly name: string;
  readonly link: string;
  readonly folder: string;
  /** The app's recorded launcher: the only existing path that may be replaced. */
  readonly previousPath: string | undefined;
  /** Where to put the icon when the launcher can't contain it. */
  readonly icon: { readonly ico: string; readonly png: string };
}

export function launcherDirFor(platform: NodeJS.Platform, home: string, appData: string): string {
  if (platform === 'darwin') return join(home, 'Applications');
  if (platform === 'win32') return join(appData, 'Microsoft', 'Windows', 'Start Menu', 'Programs');
  return join(home, '.local', 'share', 'applications');
}

/** Resolves with the launcher's path. */
export function writeLauncher(shell: DesktopShell, request: LauncherRequest): Promise<string> {
  if (shell.platform === 'darwin') return writeBundle(shell, request);
  if (shell.platform === 'win32') return writeShortcut(shell, request);
  return writeDesktopEntry(shell, request);
}

async function writeBundle({ appVersion: version }: DesktopShell, request: LauncherRequest): Promise<string> {
  const { appId, name, link } = request;
  const bundle = freePath(request, '.app');
  const contents = join(bundle, 'Contents');
  for (const folder of ['MacOS', 'Resources']) await mkdir(join(contents, folder), { recursive: true });

  const frames = await renderIcon(name, [...ICNS_PNG_TYPES.keys()]);
  const hasIcon =
    frames !== null &&
    (await warnOnFailure('[launcher] icns write failed:', () =>
      writeFile(join(contents, 'Resources', 'icon.icns'), buildIcns(frames)),
    ));
  const bundleId = launcherBundleId(HOST_BUNDLE_ID, appId);
  const info = { name: launcherFileName(name), bundleId, executable: 'launch', version, hasIcon };
  await writeFile(join(contents, 'Info.plist'), launcherInfoPlist(info));
  await writeFile(join(contents, 'PkgInfo'), 'APPL????');
  await writeExecutable(join(contents, 'MacOS', info.executable), launcherShellScript(link));
  await warnOnFailure('[launcher] ad-hoc codesign failed (launcher still works):', () =>
    promisify(execFile)('/usr/bin/codesign', ['--force', '--sign', '-', bundle]),
  );
  return bundle;
}

async function writeShortcut(shell: DesktopShell, request: LauncherRequest): Promise<string> {
  const { name, link, icon } = request;
  const frames = await renderIcon(name, [16, 32, 48, 64, 128, 256]);
  const hasIcon =
    frames !== null &&
    (await warnOnFailure('[launcher] ico write failed:', () => writeFile(icon.ico, buildIco(frames))));
  const path = freePath(request, '.lnk');
  const shortcut = { target: shell.execPath, args: link, description: name };
  const isWritten = await shell.writeShortcut?.(path, {
    ...shortcut,
    ...(hasIcon && { icon: icon.ico, iconIndex: 0 }),
  });
  if (!isWritten) throw new Error('could not write the Start Menu shortcut');
  return path;
}

async function writeDesktopEntry({ startCommand }: DesktopShell, request: LauncherRequest): Promise<string> {
  const { appId, name, link, folder, icon } = request;
  const [frame] = (await renderIcon(name, [256])) ?? [];
  if (frame) await writeFile(icon.png, frame.png);
  // Without the variable, the launcher would start a host that doesn't have this app.
  const dataDir = process.env.KIVO_RAREZAZ_DATA_DIR;
  const environment = dataDir ? ['env', `KIVO_RAREZAZ_DATA_DIR=${resolve(dataDir)}`] : [];
  const exec = desktopEntryExec([...environment, ...startCommand, link]);
  // "kivo-rarezaz.desktop" is the host's own entry. This escape is one that no other id encodes to.
  const encodedId = appId === 'rarezaz' ? '%72arezaz' : encodeURIComponent(appId);
  const path = join(folder, `kivo-${encodedId}.desktop`);
  await writeExecutable(path, launcherRarezazEntry({ name, exec, iconPath: frame ? icon.png : null }));
  return path;
}

const MAX_COPY_NUMBER = 99;

/** The first of "Name", "Name (2)", … that is free or already this app's. Never returns another program's path. */
function freePath({ appId, name, folder, previousPath }: LauncherRequest, extension: string): string {
  const numbers = Array.from({ length: MAX_COPY_NUMBER - 1 }, (_, index) => ` (${index + 2})`);
  // An app id may contain slashes and dots.
  const lastResort = `-${launcherFileName(appId.slice(0, 8))}`;
  const path = ['', ...numbers, lastResort]
    .map(suffix => join(folder, launcherFileName(name) + suffix + extension))
    .find(candidate => candidate === previousPath || !existsSync(candidate));
  if (!path) throw new Error('no free file name for the launcher');
  return path;
}

async function writeExecutable(path: string, text: string): Promise<void> {
  await writeFile(path, text);
  // The `mode` option of `writeFile` is subject to the umask, and ignored for an existing file.
  await chmod(path, 0o755);
}

const renderIcon = (name: string, sizes: readonly number[]) =>
  renderPngFrames(launcherIconSvg({ initial: name }), sizes);

/** Resolves with one frame per size, or with null if any of them fails. */
export async function renderPngFrames(svg: string, sizes: readonly number[]): Promise<IconFrame[] | null> {
  let problem = 'image library unavailable';
  try {
    // Imported lazily: sharp's native code doesn't load on every machine.
    const { default: sharp } = await import('sharp');
    problem = 'icon render failed';
    const render = (size: number) => sharp(Buffer.from(svg)).resize(size, size).png().toBuffer();
    return await Promise.all(sizes.map(async size => ({ size, png: await render(size) })));
  } catch (error) {
    console.warn(`[launcher] ${problem}, launcher gets no icon:`, (error as Error).message);
    return null;
  }
}
