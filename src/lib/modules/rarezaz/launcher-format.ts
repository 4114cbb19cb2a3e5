// The texts and binary formats that launchers are made of. Pure functions: no files, processes or global state.
import { escapeHtml } from '#base/escape-html.ts';

/** A square PNG image with this edge length in pixels. */
export interface IconFrame {
  readonly size: number;
  readonly png: Uint8Array;
}

// Names

export const launcherDeepLink = (scheme: string, appId: string): string =>
  `${scheme}://open/${encodeURIComponent(appId)}`;

const MAX_NAME_LENGTH = 80;

/** A name that is safe as a file name on every OS. */
export function launcherFileName(name: string, fallback = 'App'): string {
  const safe = name
    .normalize('NFC')
    .replace(/[^ -~\x80-\u{10ffff}]|[/\\:*?"<>|]/gu, ' ')
    .replace(/\s+/g, ' ')
    .trim()
    .replace(/^\.+/, '');
  return [...(safe || fallback)].slice(0, MAX_NAME_LENGTH).join('');
}

export function launcherBundleId(hostBundleId: string, appId: string): string {
  const suffix = appId
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '');
  return `${hostBundleId}.launcher.${suffix || 'app'}`;
}

const toLines = (lines: readonly string[]): string => `${lines.join('\n')}\n`;

// macOS bundles

export const launcherShellScript = (link: string): string =>
  toLines(['#!/bin/sh', `exec /usr/bin/open '${link.replaceAll("'", "'\\''")}'`]);

export interface BundleInfo {
  readonly name: string;
  readonly bundleId: string;
  readonly executable: string;
  readonly version: string;
  readonly hasIcon: boolean;
}

export function launcherInfoPlist({ name, bundleId, executable, version, hasIcon }: BundleInfo): string {
  const values: Record<string, string | true> = {
    CFBundleDevelopmentRegion: 'en',
    CFBundleDisplayName: name,
    CFBundleExecutable: executable,
    ...(hasIcon && { CFBundleIconFile: 'icon' }),
    CFBundleIdentifier: bundleId,
    CFBundleInfoDictionaryVersion: '6.0',
    CFBundleName: name,
    CFBundlePackageType: 'APPL',
    CFBundleShortVersionString: version,
    CFBundleVersion: version,
    LSMinimumSystemVersion: '10.13',
    // The launcher exits at once, so keep it out of the Dock and the application switcher.
    LSUIElement: true,
    NSHighResolutionCapable: true,
  };
  return toLines([
    '<?xml version="1.0" encoding="UTF-8"?>',
    '<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">',
    '<plist version="1.0">',
    '<dict>',
    ...Object.entries(values).flatMap(([key, value]) => [
      `\t<key>${key}</key>`,
      value === true ? '\t<true/>' : `\t<string>${escapeHtml(value)}</string>`,
    ]),
    '</dict>',
    '</plist>',
  ]);
}

// Desktop entries

export interface DesktopEntry {
  readonly name: string;
  /** Written unchanged; see `desktopEntryExec`. */
  readonly exec: string;
  readonly iconPath: string | null;
}

export function launcherRarezazEntry({ name, exec, iconPath }: DesktopEntry): string {
  return toLines([
    '[Desktop Entry]',
    'Type=Application',
    'Version=1.0',
    `Name=${escapeEntryValue(name.replace(/[\p{Cc}\p{Zl}\p{Zp}]/gu, ' '))}`,
    `Exec=${exec}`,
    ...(iconPath ? [`Icon=${escapeEntryValue(iconPath)}`] : []),
    'Terminal=false',
    'Categories=Utility;',
    'StartupNotify=false',
  ]);
}

/**
 * The value of an `Exec` key that runs exactly this command. Readers decode it in three steps (the file's escapes,
 * field codes such as %u, shell-like quotes), so it is encoded in the reverse order.
 */
export function desktopEntryExec(command: readonly string[]): string {
  // GIO looks for the first program before it decodes the field codes, and hides an entry whose program it can't find.
  const findable = command[0]?.includes('%') ? ['env', ...command] : command;
  const quoted = findable.map(argument => `"${argument.replace(/["\\$`]/g, '\\$&')}"`).join(' ');
  return escapeEntryValue(quoted.replaceAll('%', '%%'));
}

/** The command of a desktop entry, with the variables that it sets for its program. */
export function entryCommand(entry: string): { variables: string[]; program: string | undefined; args: string[] } {
  const exec = /^Exec=(.*)$/m.exec(entry)?.[1] ?? '';
  const value = exec.replace(/\\(.)/g, (_, escaped) => ({ n: '\n', r: '\r' })[escaped as string] ?? escaped);
  const command = Array.from(value.matchAll(/"((?:\\.|[^"\\])*)"|(\S+)/g), ([, quoted, plain = '']) =>
    (quoted?.replace(/\\(.)/g, '$1') ?? plain).replaceAll('%%', '%'),
  );
  const start = command.findIndex(argument => argument !== 'env' && !/^\w+=/.test(argument));
  const [program, ...args] = start < 0 ? [] : command.slice(start);
  return { variables: command.slice(0, Math.max(0, start)).filter(argument => argument !== 'env'), program, args };
}

const escapeEntryValue = (text: string): string =>
  text.replaceAll('\\', '\\\\').replaceAll('\n', '\\n').replaceAll('\r', '\\r');

// Icons

const ICON_FONTS =
  "-apple-system, 'SF Pro Display', 'Helvetica Neue', Helvetica, Arial, 'PingFang SC', 'Hiragino Sans', 'Noto Sans CJK SC', sans-serif";

export interface IconDesign {
  /** Only its first character is shown. */
  readonly initial: string;
  readonly size?: number;
  readonly accent?: string;
}

/** A rounded tile with one white letter. */
export function launcherIconSvg({ initial, size = 1024, accent = '#D53078' }: IconDesign): string {
  const inset = Math.round(size * 0.1);
  const edge = size - 2 * inset;
  const [letter = '?'] = initial.trim();
  return [
    `<svg xmlns="http://www.w3.org/2000/svg" width="${size}" height="${size}" viewBox="0 0 ${size} ${size}">`,
    `<rect x="${inset}" y="${inset}" width="${edge}" height="${edge}" rx="${Math.round(edge * 0.22)}" fill="${accent}"/>`,
    `<text x="${size / 2}" y="${size / 2}" fill="#ffffff" font-family="${ICON_FONTS}" font-weight="700"`,
    ` font-size="${Math.round(edge * 0.56)}" text-anchor="middle" dominant-baseline="central">`,
    `${escapeHtml(letter.toUpperCase())}</text></svg>`,
  ].join('');
}

/** ICNS element types by frame size, in file order. */
export const ICNS_PNG_TYPES: ReadonlyMap<number, string> = new Map([
  [16, 'icp4'],
  [32, 'icp5'],
  [64, 'icp6'],
  [128, 'ic07'],
  [256, 'ic08'],
  [512, 'ic09'],
  [1024, 'ic10'],
]);

export function buildIcns(frames: readonly IconFrame[]): Uint8Array {
  const elements = [...ICNS_PNG_TYPES].flatMap(([size, type]) => {
    const frame = frames.find(each => each.size === size);
    return frame ? [icnsBlock(type, frame.png)] : [];
  });
  if (elements.length === 0) throw new Error('buildIcns: no frame matches an ICNS slot');
  return icnsBlock('icns', concat(elements));
}

/** The file and its elements share one layout: a tag, a length that includes these 8 bytes, and the content. */
const icnsBlock = (type: string, content: Uint8Array): Uint8Array =>
  concat([ascii4(type), be32(8 + content.length), content]);

const be32 = (value: number): Uint8Array => Uint8Array.of(value >>> 24, value >>> 16, value >>> 8, value);

function ascii4(type: string): Uint8Array {
  if (type.length !== 4) throw new Error(`ICNS type must be 4 chars: ${type}`);
  return Buffer.from(type, 'ascii');
}

const concat = (parts: readonly Uint8Array[]): Uint8Array => Buffer.concat(parts);

const ICO_HEADER_BYTES = 6;
const ICO_ENTRY_BYTES = 16;

export function buildIco(frames: readonly IconFrame[]): Uint8Array {
  const images = frames.filter(({ size }) => size <= 256).sort((a, b) => a.size - b.size);
  if (images.length === 0) throw new Error('buildIco: no frame ≤ 256px');
  const directory = Buffer.alloc(ICO_HEADER_BYTES + ICO_ENTRY_BYTES * images.length);
  directory.writeUInt16LE(1, 2); // Image type: icon
  directory.writeUInt16LE(images.length, 4);
  let offset = directory.length;
  for (const [index, { size, png }] of images.entries()) {
    const entry = directory.subarray(ICO_HEADER_BYTES + ICO_ENTRY_BYTES * index);
    entry.fill(size % 256, 0, 2); // Width and height; 0 means 256
    entry.writeUInt16LE(1, 4); // Colour planes
    entry.writeUInt16LE(32, 6); // Bits per pixel
    entry.writeUInt32LE(png.length, 8);
    entry.writeUInt32LE(offset, 12);
    offset += png.length;
  }
  return concat([directory, ...images.map(({ png }) => png)]);
}
