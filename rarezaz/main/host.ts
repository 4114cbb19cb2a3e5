import { ASSET_PROTOCOL, DEEP_LINK_PROTOCOL } from '../shared/product.ts';
import type { DesktopShell } from '../shell/desktop-shell.ts';
import { inBackground } from './background.ts';
import { HandOvers } from './hand-overs.ts';
import type { StartOptions } from './start.ts';

/** Runs the host, unless one is running already: that one is then given this start's command line. */
export async function runHost(shell: DesktopShell, options?: StartOptions): Promise<void> {
  shell.registerScheme(ASSET_PROTOCOL);
  const handOvers = new HandOvers(shell);
  if (!(await shell.requestSingleInstanceLock())) return shell.exit(0);
  inBackground('links', shell.registerProtocolClient(DEEP_LINK_PROTOCOL));
  // With the lock the windows' layer has begun to start, which takes a while. The services load meanwhile.
  const { startHost } = await import('./start.ts');
  await startHost(shell, handOvers, options);
}
