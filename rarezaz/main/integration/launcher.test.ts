/*
 * Exercises launchers through a recorded host and checks the files that end up on disk, or the
 * shortcut data handed to the shell on Windows. A typical test installs an app, calls `create`,
 * and then changes or removes the app to see whether the launcher and its stored record follow.
 * Changes triggered by an install are polled for, because the refresh may still be running when
 * `install` resolves.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import sharp from 'sharp';
import { describe, expect, test, vi } from 'vitest';
import { launcherIconSvg } from '#modules/rarezaz/launcher-format.ts';
import { recordedHost } from '#test/support/host/recorded-host.ts';
import { renderPngFrames } from './launcher-files.ts';

const read = (...path: string[]) => readFileSync(join(...path), 'utf8');

describe('on Linux', () => {
  test('the entry follows its app through rename, deletion by the user, and removal', async () => {
    const { launchers, apps, runtime, install, home, shell } = await recordedHost();
    await install('a/b');
    const { path } = await launchers.create('a/b');
    const icon = join(runtime.dataDir, 'launchers', 'a%2Fb.png');
    expect(path).toBe(join(home, '.local/share/applications/kivo-a%2Fb.desktop'));
    // The slash in the id is encoded, so it can't start a subfolder. In Exec the resulting "%2F"
    // becomes "%%2F", because a single percent sign begins a field code in a desktop entry.
    expect(read(path)).toContain(`\nName=Notes\nExec="${shell.execPath}" "kivo://open/a%%2Fb"\nIcon=${icon}\n`);
    expect(statSync(path).mode & 0o777).toBe(0o755);
    expect(await sharp(icon).metadata()).toMatchObject({ width: 256, height: 256 });
    expect((await apps.get('a/b'))?.launcherPath).toBe(path);

    await install('a/b', { name: 'Diary' });
    await vi.waitFor(() => expect(read(path)).toContain('Name=Diary'));
    // A refresh rewrites the entry only if the app's name changed or the file is gone. The first
    // refresh therefore recreates the deleted file, and the second finds the same name and an
    // existing file, so the user's edit survives.
    rmSync(path);
    await launchers.refresh('a/b');
    writeFileSync(path, `${read(path)}# edited by the user`);
    await launchers.refresh('a/b');
    expect(read(path)).toContain('# edited');

    await apps.remove('a/b');
    await expect.poll(() => [path, icon].filter(existsSync)).toEqual([]);
  });

  test("no app id replaces the host's own entry", async () => {
    const { launchers, install } = await recordedHost();
    await install('rarezaz');
    // The id becomes "%72arezaz" in the file name. An app whose id is literally "%72arezaz" can't
    // collide with it, since encoding turns that into "%2572arezaz".
    expect(basename((await launchers.create('rarezaz')).path)).not.toBe('kivo-rarezaz.desktop');
  });

  test('only installed desktop apps have one, and only on request', async () => {
    const { launchers, apps, install, home } = await recordedHost();
    await install('web', { target: 'web', rarezaz: undefined });
    await install('a');
    await launchers.refresh('a');
    await expect(launchers.create('web')).rejects.toThrow('only desktop apps can have a launcher');
    await expect(launchers.create('gone')).rejects.toThrow('app is not installed');
    // A refresh without a recorded launcher returns early, and both rejections come before any
    // folder is made, so not even the parent folder exists.
    expect(existsSync(join(home, '.local'))).toBe(false);

    const { path } = await launchers.create('a');
    // Reinstalling the same id as a web app makes the refresh remove the launcher. The record is
    // cleared after the files are deleted, so once the poll sees null the path can be checked
    // directly.
    await install('a', { target: 'web', rarezaz: undefined });
    await expect.poll(() => apps.launcher('a')).toBeNull();
    expect(existsSync(path)).toBe(false);
  });

  test('a write failure rejects a create, but is only logged for a refresh', async () => {
    const { launchers, install, warn } = await recordedHost();
    await install('a');
    const folder = dirname((await launchers.create('a')).path);
    rmSync(folder, { recursive: true });
    // A plain file where the folder belongs makes the recursive mkdir fail with EEXIST. The record
    // from the first create is still there, so the refresh finds its launcher missing and runs
    // into the same error.
    writeFileSync(folder, '');
    await expect(launchers.create('a')).rejects.toThrow('EEXIST');
    await launchers.refresh('a');
    expect(warn).toHaveBeenCalledWith('[launcher] refresh failed:', expect.stringContaining('EEXIST'));
  });
});

describe('on macOS', () => {
  test('the bundle keeps its own numbered name and follows a rename', async () => {
    const { launchers, apps, install, home } = await recordedHost({ platform: 'darwin' });
    const folder = join(home, 'Applications');
    // This bundle isn't the app's own, so the launcher has to take "Notes (2)". The second create
    // deletes its previous bundle first and gets the same number again instead of moving on to
    // "(3)".
    mkdirSync(join(folder, 'Notes.app'), { recursive: true });
    await install('A_1');
    await launchers.create('A_1');
    const { path } = await launchers.create('A_1');
    expect(readdirSync(folder)).toEqual(['Notes (2).app', 'Notes.app']);
    // The id "A_1" appears as "a-1" in the bundle identifier. The `s` flag lets the dots match
    // across line breaks.
    expect(read(path, 'Contents/Info.plist')).toMatch(/CFBundleIconFile.*app\.kivo\.rarezaz\.launcher\.a-1</s);
    expect(read(path, 'Contents/PkgInfo')).toBe('APPL????');
    expect(read(path, 'Contents/MacOS/launch')).toContain("open 'kivo://open/A_1'");
    expect(statSync(join(path, 'Contents/MacOS/launch')).mode & 0o777).toBe(0o755);
    expect(read(path, 'Contents/Resources/icon.icns')).toMatch(/^icns.*icp4.*icp5.*icp6.*ic07.*ic08.*ic09.*ic10/s);

    await install('A_1', { name: 'Di/ary' });
    await expect.poll(() => apps.launcher('A_1')?.name).toBe('Di/ary');
    // The record keeps the raw name, while the file name has a space for the slash. The old "Notes
    // (2).app" is gone because a rewrite deletes the previous path.
    expect(readdirSync(folder)).toEqual(['Di ary.app', 'Notes.app']);
  });

  test("with every number taken, an app id can't leave the folder or replace another program", async () => {
    const { launchers, install, home } = await recordedHost({ platform: 'darwin' });
    const folder = join(home, 'Applications');
    // "Notes" plus "(2)" to "(99)" makes 99 names, which leaves only the last resort built from
    // the app id.
    const taken = ['Notes', ...Array.from({ length: 98 }, (_, index) => `Notes (${index + 2})`)];
    for (const name of taken) mkdirSync(join(folder, `${name}.app`), { recursive: true });
    // The last resort uses the first eight characters of the id, "/../../x" for both. The second
    // app therefore finds that name taken and fails.
    for (const appId of ['/../../x1', '/../../x2']) await install(appId);
    const { path } = await launchers.create('/../../x1');
    expect(dirname(path)).toBe(folder);
    await expect(launchers.create('/../../x2')).rejects.toThrow('no free file name');
    expect(read(path, 'Contents/MacOS/launch')).toContain('x1');
  });
});

test('on Windows the shortcut starts the host with the link, with or without an icon', async () => {
  const { launchers, install, shell, runtime, warn } = await recordedHost({ platform: 'win32' });
  await install('a');
  const { path } = await launchers.create('a');
  const icon = join(runtime.dataDir, 'launchers', 'a.ico');
  const shortcut = { target: shell.execPath, args: 'kivo://open/a', description: 'Notes' };
  expect([basename(dirname(path)), basename(path)]).toEqual(['Programs', 'Notes.lnk']);
  expect(shell.shortcutFiles.get(path)).toEqual({ ...shortcut, icon, iconIndex: 0 });
  // Offset 4 of an ICO header holds the image count, one for each of the six sizes rendered.
  expect(readFileSync(icon).readUInt16LE(4)).toBe(6);

  rmSync(icon);
  // A folder in the icon's place makes the icon write fail, and the shortcut is then written
  // without its icon fields.
  mkdirSync(icon);
  await launchers.create('a');
  expect(shell.shortcutFiles.get(path)).toEqual(shortcut);
  expect(warn).toHaveBeenCalledWith('[launcher] ico write failed:', expect.any(String));

  Object.assign(shell, { writeShortcut: async () => false });
  await expect(launchers.create('a')).rejects.toThrow('could not write the Start Menu shortcut');
});

test('icon frames are all or none', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  // The size -1 makes one render fail, which discards the valid 16-pixel frame too.
  expect(await renderPngFrames(launcherIconSvg({ initial: 'N' }), [16, -1])).toBeNull();
  expect(warn).toHaveBeenCalledWith('[launcher] icon render failed, launcher gets no icon:', expect.any(String));
  warn.mockRestore();
});
