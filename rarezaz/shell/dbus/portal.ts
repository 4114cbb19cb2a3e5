// The desktop portal, through which each desktop provides its own settings and file dialogs.
import { basename, dirname } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { OpenDialogOptions, SaveDialogOptions } from '../desktop-shell.ts';
import { filterPatterns } from '../os/dialogs.ts';
import { busText, dictionary, SessionBus, type Variant } from './session-bus.ts';

const portal = (name: string, path = '') => ({
  destination: 'org.freedesktop.portal.Desktop',
  path: `/org/freedesktop/portal/desktop${path}`,
  interface: `org.freedesktop.portal.${name}`,
});

const PREFER_DARK = 1;

export async function portalPrefersDark(bus: SessionBus): Promise<boolean> {
  // Older portals lack `ReadOne`.
  const scheme = await bus.call<number>(portal('Settings'), 'Read', 'ss', 'org.freedesktop.appearance', 'color-scheme');
  return scheme === PREFER_DARK;
}

const GLOB_PATTERN = 0;
const HANDLE_TOKEN = 'dialog';

/**
 * Resolves with the chosen paths, which are empty when the user cancels. Rejects when the portal has no file dialogs.
 * `parent` is an X11 window id, and `closed` cancels the dialog with that window.
 */
export async function showPortalFileDialog(
  address: string,
  dialog: OpenDialogOptions | SaveDialogOptions,
  parent: number | undefined,
  closed: AbortSignal | undefined,
): Promise<readonly string[]> {
  // A connection for this dialog alone, which takes its subscriptions along when it closes.
  const bus = new SessionBus(address);
  try {
    const { promise: chosen, resolve } = Promise.withResolvers<readonly string[]>();
    // Subscribe first: the response can arrive before the call returns the request's path.
    const sender = (await bus.name()).slice(1).replaceAll('.', '_');
    const request = portal('Request', `/request/${sender}/${HANDLE_TOKEN}`);
    await bus.onSignal(request, 'Response', (status: number, { uris = [] }: { uris?: string[] }) =>
      resolve(status === 0 ? uris : []),
    );
    // A portal that crashes never responds.
    await bus.onOwnerChanged(request, isRunning => isRunning || resolve([]));

    closed?.addEventListener('abort', () => resolve([]));

    const method = 'select' in dialog ? 'OpenFile' : 'SaveFile';
    const window = parent === undefined ? '' : `x11:${parent.toString(16)}`;
    await bus.call(portal('FileChooser'), method, 'ssa{sv}', window, busText(dialog.title ?? ''), options(dialog));
    return (await chosen).filter(uri => uri.startsWith('file:')).map(uri => fileURLToPath(uri));
  } finally {
    bus.close();
  }
}

function options(dialog: OpenDialogOptions | SaveDialogOptions) {
  const filters = dialog.filters?.map(filter => [
    busText(filter.name),
    filterPatterns(filter).map(pattern => [GLOB_PATTERN, pattern]),
  ]);
  const entries: Record<string, Variant> = { handle_token: ['s', HANDLE_TOKEN], modal: ['b', true] };
  if (filters?.length) entries.filters = ['a(sa(us))', filters];
  if ('select' in dialog) {
    entries.multiple = ['b', dialog.select === 'files'];
    entries.directory = ['b', dialog.select === 'folder'];
  } else if (dialog.defaultPath) {
    entries.current_name = ['s', busText(basename(dialog.defaultPath))];
    entries.current_folder = ['ay', Buffer.from(`${dirname(dialog.defaultPath)}\0`)];
  }
  return dictionary(entries);
}
