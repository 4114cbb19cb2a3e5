/*
 * Pins the exact texts and bytes that the launcher builders return. Most cases feed hostile or odd
 * input, such as quotes, control characters and frames without a slot, and compare the whole
 * result. Two go further: the shell script is run by a real `sh`, and a desktop entry is parsed
 * back by `entryCommand`.
 */
import { execFileSync } from 'node:child_process';
import { expect, test } from 'vitest';
import {
  buildIcns,
  buildIco,
  desktopEntryExec,
  entryCommand,
  launcherBundleId,
  launcherFileName,
  launcherIconSvg,
  launcherInfoPlist,
  launcherRarezazEntry,
  launcherShellScript,
} from './launcher-format.ts';

// Dots are stripped after trimming, so ` ... ` ends up empty and takes the fallback. The limit
// counts code points, so 80 emoji survive whole.
test.each([
  ['', 'App'],
  [' ... ', 'App'],
  [' .hidden ', 'hidden'],
  ['a/b:c\\d\0e\x7ff\u3000\n g', 'a b c d e f g'],
  ['Cafe\u0301', 'Café'],
  ['😀'.repeat(100), '😀'.repeat(80)],
])('the file name for %j', (name, expected) => expect(launcherFileName(name)).toBe(expected));

// Each run of other characters becomes one hyphen, then the outer hyphens go; a name with no ASCII
// letter or digit leaves nothing and becomes `app`.
test.each([
  ['AB__cd--9', 'ab-cd-9'],
  ['_Smoke_App 1!', 'smoke-app-1'],
  ['笔记', 'app'],
])('the bundle id for %j', (appId, suffix) => expect(launcherBundleId('a.b', appId)).toBe(`a.b.launcher.${suffix}`));

test('the shell script passes any link as one argument', () => {
  const link = `kivo://open/it's '$(exit 1) "x"`;
  // `printf` repeats its format for each argument, so a link that the shell split would print more
  // than one pair of brackets.
  const script = launcherShellScript(link).replace('/usr/bin/open', 'printf [%s]');
  expect(execFileSync('sh', ['-c', script], { encoding: 'utf8' })).toBe(`[${link}]`);
});

test('Info.plist escapes its values and names an icon only when there is one', () => {
  const info = { name: 'A & <B>', bundleId: 'a.b', executable: 'launch', version: '1.0', hasIcon: false };
  const plist = launcherInfoPlist(info);
  // Twice, because the name fills both the display name and the bundle name.
  expect(plist.match(/\t<string>A &amp; &lt;B&gt;<\/string>\n/g)).toHaveLength(2);
  expect(plist).toContain('\t<key>LSUIElement</key>\n\t<true/>\n');
  expect(plist).not.toContain('CFBundleIconFile');
  expect(launcherInfoPlist({ ...info, hasIcon: true })).toContain('CFBundleIconFile</key>\n\t<string>icon<');
});

test('no name or argument can add a key or a field code to a desktop entry', () => {
  const exec = desktopEntryExec(['/a b/$x"', 'kivo://open/a%20b', 'c\nIcon=d']);
  // Splitting at carriage returns too shows that neither kind of line break gets through.
  const lines = launcherRarezazEntry({ name: 'A\\\nExec=evil\rB', exec, iconPath: null }).split(/[\r\n]/);
  expect(lines.filter(line => /^(Name|Exec|Icon)=/.test(line))).toEqual([
    String.raw`Name=A\\ Exec=evil B`,
    String.raw`Exec="/a b/\\$x\\"" "kivo://open/a%%20b" "c\nIcon=d"`,
  ]);
});

test('a command survives the round trip through a desktop entry', () => {
  // The raw string holds a backslash and an `n`, not a line break, so both escaping layers must
  // restore it.
  const [variables, program, args] = [['A=b c'], String.raw`/a b/$x"\n%u`, ['kivo://open/a%20b', 'c\nIcon=d']] as const;
  const exec = desktopEntryExec(['env', ...variables, program, ...args]);
  const entry = launcherRarezazEntry({ name: 'App', exec, iconPath: null });
  expect(entryCommand(entry)).toEqual({ variables, program, args });
  // Only `%%` is decoded, so a lone field code comes back as an argument.
  expect(entryCommand('Exec=/plain/path %u\n')).toEqual({ variables: [], program: '/plain/path', args: ['%u'] });
});

test.each([
  ['  zeta', 'Z'],
  ['', '?'],
  ['&co', '&amp;'],
  ['ßx', 'SS'],
  ['😀 app', '😀'],
])('the icon for %j shows %j', (initial, letter) => {
  // At the default size of 1024 the inset is 102, which leaves an edge of 1024 - 204 = 820; 22% of
  // that rounds to 180 and 56% to 459.
  const svg = launcherIconSvg({ initial });
  expect(svg).toContain(`>${letter}</text>`);
  expect(svg).toMatch(/x="102" y="102" width="820" height="820" rx="180".*font-size="459"/);
});

const frame = (size: number, text: string) => ({ size, png: Buffer.from(text) });

test('ICNS holds the frames that fit a slot, in slot order', () => {
  // Lengths include the 8-byte block header: 2 + 8 = 0x0a, 5 + 8 = 0x0d, and 8 + 10 + 13 = 0x1f
  // for the file. The first of two frames with the same size wins.
  const icns = buildIcns([frame(128, 'large'), frame(48, 'unused'), frame(16, 'sm'), frame(16, 'second')]);
  expect(Buffer.from(icns).toString('latin1')).toBe('icns\0\0\0\x1ficp4\0\0\0\x0asmic07\0\0\0\x0dlarge');
  expect(() => buildIcns([frame(48, 'x')])).toThrow('buildIcns: no frame matches an ICNS slot');
});

test('ICO holds the frames up to 256 pixels, smallest first', () => {
  const ico = buildIco([frame(256, 'large'), frame(16, 'sm'), frame(512, 'unused')]);
  // The images start after 6 + 2 * 16 = 38 (0x26) bytes, the second one 2 bytes later at 0x28. The
  // width and height bytes of the 256 pixel frame are 0.
  const directory = '0000 0100 0200  1010 0000 0100 2000 02000000 26000000  0000 0000 0100 2000 05000000 28000000';
  expect(ico).toEqual(Buffer.concat([Buffer.from(directory.replaceAll(' ', ''), 'hex'), Buffer.from('smlarge')]));
  expect(() => buildIco([frame(512, 'x')])).toThrow('buildIco: no frame ≤ 256px');
});
