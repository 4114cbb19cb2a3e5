import { expect, test } from 'vitest';
import { REPAIR_DESK } from '#test/documents/repair-desk.ts';
import { hasRarezazPermission, permissionDeclarationHint } from '../access/permissions.ts';
import { checkSpecAgainstHost, computeHostCapabilities, hostCapabilities, isCompatible } from './compatibility.ts';
import { compareSemver, HOST_VERSION, versionAfter } from './host-version.ts';
import { rarezazSchemaPaths } from './rarezaz-paths.ts';
import { computeSpecRequirements, type SpecRequirements } from './requirements.ts';
import { RAREZAZ_FIELD_SINCE, sinceTable } from './since.ts';

const page = (...children: unknown[]) => ({ version: '0.1', pages: { home: { type: 'Page', children } } });
const missing = (spec: unknown) =>
  checkSpecAgainstHost(spec).report.missing.map(({ kind, name, detail }) =>
    [kind, name, detail].filter(Boolean).join(' '),
  );

test('the requirements and minimum host version of a complete app', () => {
  const { requires, report, minHostVersion } = checkSpecAgainstHost(REPAIR_DESK);
  expect(report).toEqual({ ok: true, missing: [] });
  expect(minHostVersion).toBe('1.6.1');
  expect(requires).toMatchInlineSnapshot(`
    {
      "actions": [
        "agent.invoke",
        "navigate",
        "operation.call",
        "query.refresh",
        "state.set",
        "ui.toast",
      ],
      "components": {
        "Badge": 1,
        "Card": 2,
        "Chart": 1,
        "ChatPanel": 1,
        "DropZone": 1,
        "KeyListener": 1,
        "Page": 1,
        "SourceList": 1,
        "StatusBar": 1,
        "Table": 1,
        "Tabs": 1,
        "Text": 1,
        "Toolbar": 1,
        "WindowShell": 1,
      },
      "envelope": "0.1",
      "features": [
        "session.onCreate",
        "session.mode.single",
        "data.queries",
        "data.collections.scope.user",
        "agents",
        "agents.deviceOps",
        "operations",
        "schedules",
        "meta.i18n",
        "meta.theme",
        "meta.theme.font",
        "meta.target.rarezaz",
        "meta.theme.preset.rarezaz-native",
        "pages.multi",
      ],
      "ops": [
        "platform.db.aggregate",
        "platform.db.update",
        "platform.members.list",
        "platform.notify.owner",
      ],
      "rarezaz": [
        "dockBadge",
        "menuBar",
        "permissions",
        "permissions.clipboard",
        "permissions.fs",
        "permissions.fs.read",
        "permissions.notifications",
        "sessions",
        "sessions.hidden",
        "shortcuts",
        "tray",
        "tray.clickAction",
        "tray.icon",
        "tray.menu",
        "window",
        "window.initial",
        "window.initial.h",
        "window.initial.w",
        "window.min",
        "window.min.h",
        "window.min.w",
        "window.titleBar",
        "window.titleBar.inset",
        "window.vibrancy",
        "window.vibrancy.sidebar",
      ],
    }
  `);
  expect(isCompatible(requires, computeHostCapabilities('1.5.0')).missing).toEqual([
    { kind: 'feature', name: 'agents.deviceOps' },
  ]);
});

test('requirements can be computed for malformed documents', () => {
  const nothing = { envelope: '', components: {}, actions: [], ops: [], features: [], rarezaz: [] };
  for (const spec of [null, undefined, [], 'text', { version: 1, pages: [], operations: [], agents: {}, meta: 1 }]) {
    expect(computeSpecRequirements(spec)).toEqual(nothing);
  }
  expect(missing(null)).toEqual(['envelope (none)']);
  expect(missing({ version: '0.1.0' })).toEqual(['envelope 0.1.0']);
  expect(computeSpecRequirements({ session: { onCreate: [] }, data: { queries: {} } }).features).toEqual([
    'session.onCreate',
    'data.queries',
  ]);
});

test('components require their highest revision, in a locale-independent order', () => {
  const { components } = computeSpecRequirements(
    page({ type: 'Card', version: 2 }, { type: 'Card' }, { type: 'card', version: 0 }, { type: 'Badge', version: '9' }),
  );
  expect(JSON.stringify(components)).toBe('{"Badge":1,"card":1,"Card":2,"Page":1}');
  expect(missing(page({ type: 'Card', version: 7 }, { type: 'constructor' }))).toEqual([
    'component Card needs v7, host has v5',
    'component constructor',
  ]);
});

test('operations are found in actions, queries and bodies', () => {
  const call = (operation: string) => ({ type: 'operation.call', operation });
  const spec = {
    version: '0.1',
    session: { onCreate: [call('platform.db.query'), call('mine')] },
    data: { queries: { members: { operation: 'platform.members.list' }, odd: 5 } },
    operations: {
      a: { body: '// platform.old.thing\nplatform.db; xplatform.db.insert; ctx.operations["platform.db.update"]' },
      b: { body: 5 },
    },
  };
  expect(computeSpecRequirements(spec).ops).toEqual([
    'platform.db.query',
    'platform.db.update',
    'platform.members.list',
    'platform.old.thing',
  ]);
  expect(checkSpecAgainstHost(spec)).toMatchObject({
    report: { missing: [{ kind: 'op', name: 'platform.old.thing' }] },
    minHostVersion: versionAfter(HOST_VERSION),
  });
});

test('desktop declarations require each field and each enum value', () => {
  const rarezaz = {
    window: { titleBar: 'Inset', glow: 'soft' },
    permissions: { fs: { read: ['picked'] } },
    sessions: 'tabs',
  };
  const spec = { version: '0.1', meta: { rarezaz } };
  expect(computeSpecRequirements(spec).rarezaz).toEqual([
    'permissions',
    'permissions.fs',
    'permissions.fs.read',
    'sessions',
    'sessions.tabs',
    'window',
    'window.glow',
    'window.titleBar',
  ]);
  expect(missing(spec)).toEqual(['rarezaz sessions.tabs', 'rarezaz window.glow']);
});

test('every capability has a first version, and this host offers them all', () => {
  expect([...sinceTable()].filter(([, since]) => !since)).toEqual([]);
  expect(sinceTable().size).toBe(160);
  expect(rarezazSchemaPaths().all).toEqual(Object.keys(RAREZAZ_FIELD_SINCE).sort());

  const { components, ops, features, rarezaz } = hostCapabilities();
  expect([Object.keys(components), ops, features, rarezaz].map(list => list.length)).toEqual([73, 23, 18, 39]);
  const first = computeHostCapabilities('1.0.0');
  expect([first.ops, first.features, first.rarezaz].map(list => list.length)).toEqual([14, 15, 0]);
});

test('supplied requirements take precedence over the document', () => {
  const requires = computeSpecRequirements(page());
  const check = checkSpecAgainstHost({ version: '9' }, requires);
  expect(check).toEqual({ requires, report: { ok: true, missing: [] }, minHostVersion: '1.0.0' });
  expect(check.requires).toBe(requires);

  const incomplete = { envelope: '0.1', ops: ['platform.members.list'] } as unknown as SpecRequirements;
  expect(checkSpecAgainstHost(null, incomplete)).toMatchObject({ report: { ok: true }, minHostVersion: '1.5.0' });
});

test.each([
  ['1.10.0', '1.9.0', 1],
  ['1.6.1', '1.6.1.9', 0],
  ['1.6.1-beta', '1.6.1', 0],
  ['1.0', '1.0.0-rc', 0],
  ['v2.0.0', '', 0],
  ['1.9.9', '2', -1],
])('version %s against %s: %i', (a, b, order) => {
  expect(compareSemver(a, b)).toBe(order);
});

test('permissions follow the declaration and come with a declaration hint', () => {
  expect(hasRarezazPermission({ fs: { read: ['picked'], write: [] } }, 'fs.read')).toBe(true);
  expect(hasRarezazPermission({ fs: { read: ['picked'], write: [] } }, 'fs.write')).toBe(false);
  expect(hasRarezazPermission(undefined, 'shell')).toBe(false);
  expect(hasRarezazPermission({ clipboard: 'true' as unknown as boolean }, 'clipboard')).toBe(false);
  expect(permissionDeclarationHint('fs.read')).toBe('meta.rarezaz.permissions.fs.read (e.g. ["picked"])');
  expect(permissionDeclarationHint('clipboard')).toBe('meta.rarezaz.permissions.clipboard: true');
});
