// Unattended smoke test of a build: calls the host through the first window's bridge, as a page would.
import type { RunOperationReply } from '#platform/runtime/transport/transport.ts';
import type { HostInfo } from '#rarezaz/shared/api.ts';
import type { InstalledApp, InstallResult, OpenedApp, SessionSummary } from '#rarezaz/shared/installed-app.ts';
import type { PageBridge } from '#rarezaz/shared/page-bridge.ts';
import type { DesktopShell, ShellPage } from '#rarezaz/shell/desktop-shell.ts';

const APP_ID = 'smoke-app-1';

const text = (content: string) => ({ type: 'Text', content });

const COMPATIBLE_SPEC = {
  version: '0.1',
  meta: { id: APP_ID, name: 'Smoke', description: 'rarezaz smoke' },
  data: { collections: { notes: { schema: { title: 'string' } } } },
  operations: {
    addNote: {
      description: 'insert + count',
      body: `async (params, ctx) => {
        await ctx.db.insert({ collection: 'notes', rows: [{ title: params.title }] });
        return (await ctx.db.query({ collection: 'notes' })).length;
      }`,
    },
  },
  pages: { main: { type: 'Page', children: [text('hello')] } },
};

/** Uses an unknown component, so the install must be refused. */
const SMOKE_SPEC = {
  ...COMPATIBLE_SPEC,
  pages: {
    main: {
      type: 'Page',
      children: [text('hello'), { type: 'FutureWidget', children: [text('degraded child')] }],
    },
  },
};

/** A field is absent if an earlier call failed. */
interface Results {
  info?: HostInfo;
  install?: InstallResult;
  install2?: InstallResult;
  list?: [InstalledApp['id'], InstalledApp['compatible'], InstalledApp['provenance']][];
  open?: OpenedApp;
  op?: RunOperationReply;
  state?: { ok: boolean };
  session2?: SessionSummary;
  sessions?: number;
  assetUrl?: string;
  rendered?: boolean;
  error?: string;
}

const CHECKS: readonly (readonly [name: string, passes: (results: Results) => boolean])[] = [
  ['host.info', ({ info }) => typeof info?.hostVersion === 'string'],
  ['incompatible spec refused', ({ install }) => install?.ok === false && install.reason === 'incompatible'],
  ['compatible spec installed', ({ install2 }) => install2?.ok === true],
  ['listed + compatible', ({ list }) => JSON.stringify(list) === JSON.stringify([[APP_ID, true, 'local']])],
  ['opened with session', ({ open }) => typeof open?.session.id === 'string'],
  ['custom op ran in child process', ({ op }) => op?.result === 1],
  ['state saved', ({ state }) => state?.ok === true],
  ['second session', ({ sessions }) => sessions === 2],
  ['asset url', ({ assetUrl }) => assetUrl === `kivo-asset://app/${APP_ID}/logo.png`],
  ['renderer mounted', ({ rendered }) => rendered === true],
];

/** Prints one line per check, then exits with 0 if all passed and 1 otherwise. */
export async function runSmoke(shell: DesktopShell, page: ShellPage): Promise<void> {
  let hasPassed = false;
  try {
    const settings = { appId: APP_ID, refused: SMOKE_SPEC, accepted: COMPATIBLE_SPEC };
    const results = (await page.executeScript(`(${callHost})(${JSON.stringify(settings)})`)) as Results;
    console.log(`SMOKE RESULTS ${JSON.stringify(results)}`);
    const verdicts = CHECKS.map(([name, passes]) => ({ name, passed: passes(results) }));
    for (const { name, passed } of verdicts) console.log(passed ? 'PASS' : 'FAIL', name);
    hasPassed = verdicts.every(({ passed }) => passed);
  } catch (error) {
    console.error('SMOKE ERROR', error);
  }
  shell.exit(hasPassed ? 0 : 1);
}

declare const window: { kivoRarezaz?: PageBridge };
declare const document: { getElementById(id: string): unknown };

/** Serialized and evaluated in the page, so it must not reference outer variables. */
async function callHost({ appId, refused, accepted }: { appId: string; refused: object; accepted: object }) {
  const results: Results = {};
  try {
    const bridge = window.kivoRarezaz;
    if (!bridge) throw new Error('The page has no bridge');
    const call = <Reply>(channel: string, request?: object) => bridge.invoke(channel, request) as Promise<Reply>;

    results.info = await call('host.info');
    results.install = await call('apps.installSpec', { spec: refused, source: 'local' });
    results.install2 = await call('apps.installSpec', { spec: accepted, source: 'local' });
    const apps = await call<InstalledApp[]>('apps.list');
    results.list = apps.map(({ id, compatible, provenance }) => [id, compatible, provenance]);
    results.open = await call<OpenedApp>('apps.open', { appId });
    const sessionId = results.open.session.id;
    const operation = { appId, operation: 'addNote', params: { title: 't1' }, sessionId, origin: 'user' };
    results.op = await call('runtime.runOperation', operation);
    results.state = await call('runtime.saveSessionState', { sessionId, state: { a: 1 } });
    results.session2 = await call('sessions.create', { appId });
    results.sessions = (await call<SessionSummary[]>('sessions.list', { appId })).length;
    results.assetUrl = bridge.assetUrl(appId, 'logo.png');
    results.rendered = document.getElementById('root') !== null;
  } catch (error) {
    results.error = error instanceof Error ? error.message : String(error);
  }
  return results;
}
