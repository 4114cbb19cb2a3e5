import { ASSET_PROTOCOL, LOGIN_ARGUMENT } from '#rarezaz/shared/product.ts';
import type { DesktopShell, ProcessEnd } from '#rarezaz/shell/desktop-shell.ts';
import { reconcileInstalledApps } from '../apps/reconcile.ts';
import { inBackground, warnOnFailure } from '../background.ts';
import type { CloudAddress } from '../cloud/cloud.ts';
import type { HostContext } from '../context.ts';
import { makeT } from '../i18n.ts';
import { registerIpc } from '../ipc/ipc.ts';
import { buildAppMenu } from '../menus/menu.ts';
import { installContentSecurityPolicy } from '../windows/content-security-policy.ts';
import { untilListening } from '../windows/page-events.ts';
import { appOf, LaunchHandler } from './launch-handler.ts';
import type { LaunchRequests } from './launch-requests.ts';
import { openServices } from './open-services.ts';

export interface StartOptions {
  /** The URL of the Vite dev server, in development. */
  readonly devServer?: string | undefined;
  /** Names the service instead of `KIVO_CLOUD_URL`. Not called if another host is already running. */
  readonly connect?: (() => Promise<CloudAddress>) | undefined;
  /** Run the smoke test and exit. */
  readonly isSmoke?: boolean;
}

/** Opens the services and the first window, then starts the background tasks. */
export async function startHost(
  shell: DesktopShell,
  launchRequests: LaunchRequests,
  { devServer, connect, isSmoke = false }: StartOptions = {},
): Promise<void> {
  const address = await connect?.();
  const { context, assets } = await openServices(shell, address);
  const { apps, cloud, windows, launchpad, updater, telemetry } = context;
  // An unpackaged host would show Node's icon.
  if (shell.platform === 'darwin' && !shell.isPackaged) shell.dock?.setIcon(shell.iconPath);
  const launchHandler = new LaunchHandler(context);

  // No `await` before `begin()`: launch requests would be lost or handled twice.
  watchService(context);
  watchProcesses(context);
  if (!shell.isPackaged) printComplaints(context);
  shell.handleScheme(ASSET_PROTOCOL, assets);
  installContentSecurityPolicy(shell, cloud.baseUrl, devServer);
  registerIpc(context);
  installApplicationMenu(context);
  registerLifecycle(context);
  launchRequests.addArguments(shell.argv);
  const { routes, files, token } = launchRequests.begin(launchHandler);

  const firstApp = isSmoke ? undefined : appOf(routes[0]);
  const firstRoute = isSmoke || firstApp !== undefined ? routes.shift() : undefined;
  const firstWindow =
    firstApp === undefined ? launchpad.open(firstRoute) : await launchHandler.openApp(firstApp, 'cold-start ');
  for (const route of routes) launchHandler.route(route);
  if (token !== undefined) launchHandler.token(token);
  for (const file of files) launchHandler.file(file);

  const startedAtLogin = await wasStartedAtLogin(shell);
  if (!isSmoke) {
    if (startedAtLogin) for (const appId of apps.launchAtLoginApps()) inBackground('login item', windows.open(appId));
    // The first request sets up TLS, and meanwhile this process can't answer the page.
    const isShown = untilListening(firstWindow.page);
    inBackground(
      'orphaned tables',
      isShown.then(() => apps.dropOrphanedTables()),
    );
    inBackground(
      'reconcile',
      isShown.then(() => checkInstalledApps(context)),
    );
    shell.on('second-start', () => inBackground('reconcile', checkInstalledApps(context, address)));
  }
  updater.start();
  const startMode = startedAtLogin ? 'loginItem' : firstApp === undefined ? 'launchpad' : 'app';
  inBackground('telemetry', trackLaunch(context, startMode));
  telemetry.start();
  if (isSmoke) {
    const { runSmoke } = await import('./smoke.ts');
    await runSmoke(shell, firstWindow.page);
  }
}

function watchService({ cloud, broadcast, updater, telemetry }: HostContext): void {
  cloud.on('upgrade-required', requirement => {
    broadcast('host:upgrade-required', requirement);
    updater.checkSoon();
  });
  cloud.account.on('changed', () => broadcast('cloud:changed', cloud.status()));
  cloud.on('token-restored', () => broadcast('cloud:changed', cloud.status()));
  cloud.on('auth-lost', () => {
    broadcast('cloud:changed', cloud.status());
    telemetry.track('Account.revoked');
  });
}

function watchProcesses({ shell, telemetry }: HostContext): void {
  const isCrash = ({ reason }: ProcessEnd) => reason !== 'clean-exit' && reason !== 'killed';
  shell.on('page-process-ended', end => {
    if (!isCrash(end)) return;
    telemetry.error(`render-process-gone.${end.reason}`, `exitCode ${end.exitCode}`, 'thrown-exception');
  });
  shell.on('child-process-ended', end => {
    if (!isCrash(end)) return;
    const message = `${end.serviceName ?? end.name ?? ''} exitCode ${end.exitCode}`;
    telemetry.error(`child-process-gone.${end.type}.${end.reason}`, message, 'thrown-exception');
  });
}

const MAX_COMPLAINTS = 100;
const MAX_COMPLAINT_LENGTH = 2000;

/**
 * Shows the authors of documents what is wrong with them, where they started the host. Each complaint is printed once,
 * and only the first ones of each app.
 */
function printComplaints({ shell, access }: HostContext): void {
  const printedByApp = new Map<string, Set<string>>();
  shell.on('page-complaint', (page, text) => {
    const appId = access.appOf(page);
    if (appId === undefined) return;
    const printed = printedByApp.getOrInsertComputed(appId, () => new Set());
    const complaint = text.slice(0, MAX_COMPLAINT_LENGTH);
    if (printed.size >= MAX_COMPLAINTS || printed.has(complaint)) return;
    printed.add(complaint);
    console.warn(`[app ${appId}] ${complaint}`);
  });
}

function installApplicationMenu(context: HostContext): void {
  const t = makeT(context.locale);
  context.shell.menus?.setStandardLabels(name => t(`rarezaz.menu.standard.${name}`));
  context.shell.menus?.setApplicationMenu(buildAppMenu(context));
}

/** Looks for updates, revocations and a new name of the user. */
async function checkInstalledApps({ apps, cloud, broadcast }: HostContext, address?: CloudAddress): Promise<void> {
  await Promise.all([cloud.tokenLoaded, address?.refresh?.()]);
  await Promise.all([
    reconcileInstalledApps(apps, cloud),
    warnOnFailure('[cloud] the account is unknown:', () => cloud.me()),
  ]);
  broadcast('apps:changed');
}

/** Registers the quit and reactivation handlers. */
function registerLifecycle({ shell, runtime, launchpad, integration, telemetry }: HostContext): void {
  shell.on('quitting', waitFor => waitFor(runtime.stopLongWork()));
  shell.onQuit(async () => {
    integration.dispose();
    telemetry.dispose();
    await runtime.close();
  });
  // macOS apps keep running without windows.
  shell.on('all-windows-closed', () => {
    if (shell.platform !== 'darwin') inBackground('quit', shell.quit());
  });
  shell.on('activate', () => {
    if (shell.allWindows.length === 0) launchpad.open();
  });
}

/** macOS reports this itself; elsewhere the login item passes `--hidden`. */
async function wasStartedAtLogin(shell: DesktopShell): Promise<boolean> {
  if (shell.argv.includes(LOGIN_ARGUMENT)) return true;
  return shell.platform === 'darwin' && (await shell.loginItem?.read())?.wasOpenedAtLogin === true;
}

async function trackLaunch({ runtime, apps, telemetry }: HostContext, startMode: string): Promise<void> {
  if (runtime.firstRun) telemetry.track('Host.firstLaunch');
  if (telemetry.updatedFrom !== null) telemetry.track('Host.updated', { fromVersion: telemetry.updatedFrom });
  // The launch is tracked even if the apps can't be counted.
  const installedApps = await apps.count().catch(() => undefined);
  telemetry.track('Host.launched', { startMode, ...(installedApps !== undefined && { installedApps }) });
}
