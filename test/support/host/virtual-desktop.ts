import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { copyFileSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { expect, vi } from 'vitest';
import x11 from 'x11';
import { openVirtualDisplay } from './virtual-display.ts';

export const DESKTOP_PROGRAMS = ['Xvfb', 'openbox', 'dbus-daemon', 'xdotool'];

export type VirtualDesktop = Awaited<ReturnType<typeof openVirtualDesktop>>;

const TRAY_ICON = [24, 15] as const;

/** A panel that holds nothing but the tray. */
const PANEL_SETTINGS = `<channel name="xfce4-panel" version="1.0">
  <property name="configver" type="int" value="2"/>
  <property name="panels" type="array">
    <value type="int" value="1"/>
    <property name="panel-1" type="empty">
      <property name="position" type="string" value="p=6;x=0;y=0"/>
      <property name="size" type="uint" value="30"/>
      <property name="length" type="uint" value="100"/>
      <property name="plugin-ids" type="array"><value type="int" value="1"/></property>
    </property>
  </property>
  <property name="plugins" type="empty"><property name="plugin-1" type="string" value="systray"/></property>
</channel>`;

/**
 * A desktop session of its own: display, window manager, home folder and session bus. The bus starts only the given
 * services on demand. Stubs the environment, so that shells and child processes use this session until it is closed.
 */
export async function openVirtualDesktop(services: readonly string[] = []) {
  const home = mkdtempSync(join(tmpdir(), 'virtual-desktop-'));
  const write = (path: string, text: string) => {
    mkdirSync(dirname(join(home, path)), { recursive: true });
    writeFileSync(join(home, path), text);
    return join(home, path);
  };
  const children: ChildProcess[] = [];
  const start = (program: string, ...args: string[]) => {
    const child = spawn(program, args, { stdio: ['ignore', 'pipe', 'ignore'] });
    children.push(child);
    return child;
  };
  const run = async (program: string, ...args: (string | number)[]) =>
    (await promisify(execFile)(program, args.map(String))).stdout.trim();

  const display = await openVirtualDisplay();
  const env = { HOME: home, DISPLAY: display.name, XDG_CONFIG_HOME: '', XDG_DATA_HOME: '', XDG_CACHE_HOME: '' };
  for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value || undefined);
  vi.stubEnv('XDG_RUNTIME_DIR', home);

  const configuration = write(
    'bus/session.conf',
    `<busconfig>
      <type>session</type><listen>unix:path=${home}/bus/socket</listen><servicedir>${home}/bus</servicedir>
      <policy context="default"><allow send_destination="*"/><allow receive_sender="*"/><allow own="*"/></policy>
    </busconfig>`,
  );
  for (const name of services) {
    copyFileSync(`/usr/share/dbus-1/services/${name}.service`, join(home, 'bus', `${name}.service`));
  }
  const [address] = await once(
    start('dbus-daemon', `--config-file=${configuration}`, '--print-address').stdout,
    'data',
  );
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', String(address).trim());
  start('openbox');
  // Only a window manager answers this.
  await vi.waitFor(() => run('xdotool', 'get_num_desktops'));

  const xdotool = (...args: (string | number)[]) => run('xdotool', ...args);

  // xdotool fails while no window has the focus.
  const hasFocus = async (id: string) => (await xdotool('getwindowfocus').catch(() => '')) === id;

  /** The colour of a pixel on the screen, such as "#ff0000". */
  async function colorAt(x: number, y: number): Promise<string> {
    const Z_PIXMAP = 2;
    const { client, screen } = await promisify(x11.createClient)();
    const { data } = await promisify(client.GetImage.bind(client))(Z_PIXMAP, screen[0].root, x, y, 1, 1, 0xffffff);
    client.terminate();
    return `#${data.subarray(0, 3).reverse().toString('hex')}`;
  }

  /** The ids of the visible windows that match, for example, "--name" and a pattern. */
  const findWindows = (by: '--name' | '--class', pattern: string): Promise<string[]> =>
    // xdotool fails when nothing matches.
    xdotool('search', '--onlyvisible', by, pattern).then(
      ids => ids.split('\n'),
      () => [],
    );

  return {
    home,
    write,
    start,
    run,
    xdotool,
    findWindows,

    startPanel(): ChildProcess {
      write('.config/xfce4/xfconf/xfce-perchannel-xml/xfce4-panel.xml', PANEL_SETTINGS);
      return start('xfce4-panel', '--disable-wm-check', '--sm-client-disable');
    },

    /** The colour in the middle of the panel's first tray icon; `undefined` while there is no panel. */
    async trayColor(): Promise<string | undefined> {
      const BARE_DESKTOP = '#000000';
      return (await colorAt(TRAY_ICON[0] + 200, TRAY_ICON[1])) === BARE_DESKTOP ? undefined : colorAt(...TRAY_ICON);
    },

    clickTray: () => xdotool('mousemove', ...TRAY_ICON, 'click', 1),

    /** Opens the first tray icon's menu and chooses its first enabled item. */
    async chooseInTray(): Promise<void> {
      const trayWindows = async () => (await findWindows('--class', 'wrapper')).length;
      const before = await trayWindows();
      const isOpen = async () => (await trayWindows()) > before;
      // The panel ignores the click until it has fetched the menu.
      await vi.waitFor(async () => {
        if (!(await isOpen())) await xdotool('mousemove', ...TRAY_ICON, 'click', 3);
        await vi.waitUntil(isOpen, 3000);
      });
      await vi.waitFor(async () => {
        if (await isOpen()) await xdotool('key', 'Down', 'Return');
        await vi.waitUntil(async () => !(await isOpen()), 3000);
      });
    },

    /** Waits for a visible window with that title, and gives it the keyboard. */
    async activate(title: string): Promise<string> {
      const id = await vi.waitFor(() => xdotool('search', '--onlyvisible', '--limit', 1, '--name', `^${title}$`));
      await vi.waitFor(async () => {
        // A needless request could be handled late, and then undo what the test does next.
        if (await hasFocus(id)) return;
        await xdotool('windowactivate', id);
        expect(await hasFocus(id)).toBe(true);
      });
      return id;
    },

    async close(): Promise<void> {
      const running = children.filter(child => child.kill('SIGKILL'));
      await Promise.all(running.map(child => once(child, 'exit')));
      display.close();
      vi.unstubAllEnvs();
      rmSync(home, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}
