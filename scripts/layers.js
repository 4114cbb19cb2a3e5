// The dependency rules that `check-imports.js` enforces. Both tables are allow-lists.

/** Lists sub-layers of `parent`, top first. "." is the folder itself; a name with an extension is a single file. */
const under = (parent, ...names) => names.map(name => (name === '.' ? parent : `${parent}/${name}`));

/**
 * Every source folder, by the environment in which it runs, top first. A file may import from its own folder, from
 * those below it in its environment, and from `everywhere`. `service` may also import from `host`, which imports from it
 * only types and with `import()`.
 */
export const LAYERS = {
  pages: [
    ...under(
      'rarezaz/renderer',
      '.',
      'builder',
      'builder/preview',
      'launchpad',
      'run',
      'updater',
      'host',
      'routing',
      'appearance',
    ),
    ...under('src/lib/platform/builder-ui', 'chat', 'chat/progress', 'chat/turn', 'proposals'),
    ...under('src/lib/platform/builder-ui/previews', '.', 'arrangements', 'blocks'),
    ...under('src/lib/platform/builder-ui/workspace', '.', 'versions', 'schedules'),
    ...under('src/lib/platform/builder-ui/settings', 'members', '.', 'icon', 'sharing'),
    ...under('src/lib/platform/builder-ui', 'api', '.'),
    ...under('app-renderer', '.', 'session', 'tree'),
    ...under(
      'app-renderer/components',
      'desktop',
      'ai',
      'behavior',
      'container',
      'status',
      'data',
      'data/table',
      'data/chart',
      'data/map',
      'data/matrix',
      'data/canvas',
      'input',
      'action',
      'display',
      'layout/navigation',
      'layout',
    ),
    ...under('app-renderer', 'chat', 'host', 'markdown', 'widgets', 'values', 'context'),
    ...under('src/lib/platform/ui-kit', 'controls', 'icons', 'hooks', 'format', '.'),
    'src/lib/platform/runtime/react',
    'src/i18n/use-ui-locale.ts',
  ],

  /** Runs in the Kivo service, which shares the host's code. The host loads it only on use. */
  service: [
    'src/lib/modules/apps/scheduled-tasks',
    'src/lib/platform/ulvo',
    'src/lib/platform/operations/platform/ai-text.ts',
    'src/lib/modules/apps/sessions/naming/name-via-llm.ts',
    'src/lib/modules/imagegen',
    ...under('src/lib/infra/llm-proxy', '.', 'protocols', 'usage', 'tokens', 'providers'),
    ...under('src/lib/modules', 'credits', 'email'),
  ],

  host: [
    ...under('demo-service', 'start.ts', 'run-demo.ts', 'demo-service.ts', 'scripted', 'routes', 'console', '.'),
    ...under(
      'rarezaz/main',
      'index.ts',
      'startup',
      'ipc',
      'menus',
      'run-install.ts',
      'context.ts',
      'integration',
      'updates',
      'windows',
      'streams',
      'apps',
      'consent',
      'runtime',
      'cloud',
      'telemetry',
      '.',
    ),
    'rarezaz/runner',
    ...under('rarezaz/shell', 'browser', 'updates', 'dbus', 'x11', 'os', '.'),
    ...under('rarezaz/bridge', '.', 'menus'),
    ...under('src/lib/infra/control-plane', 'local', 'sandbox'),
    ...under(
      'src/lib/platform/operations',
      'invoke.ts',
      'app-data',
      'registry.ts',
      'platform/db',
      'platform/file',
      'platform/http',
      'platform/rarezaz',
      'platform',
      '.',
      'op-module',
    ),
    'src/lib/infra/control-plane',
    // The interface of the control plane, which runs operations and is called by them.
    ...under('src/lib/platform/operations', 'control-plane.ts', 'agent-invoke.ts', 'op-exec.ts', 'caller.ts'),
    'src/lib/modules/apps/sessions/naming',
    ...under('src/lib/modules/apps', 'env-specs', '.', 'sessions', 'members', 'collections', 'logs', 'files', 'assets'),
    ...under('src/lib/modules', 'billing', 'analytics', 'auth', 'notifications', 'rarezaz', 'settings'),
    ...under('src/lib/infra', 'geocode', 'rpc', 'storage', 'db', '.'),
    // The types of what a request context holds.
    ...under('src/lib/infra', 'db/handle.ts', 'db/schema.ts', 'db/schema', 'storage/stored-object.ts'),
  ],

  everywhere: [
    'rarezaz/shared',
    'src/lib/platform/headless',
    ...under('src/lib/platform/runtime', 'actions', 'turns', 'queries', 'scheduler', 'state', 'transport', '.'),
    'src/lib/platform/agent',
    'src/i18n',
    ...under(
      'src/lib/platform/dsl',
      'compatibility',
      'loading',
      'access',
      'design',
      'document',
      'components/catalog.ts',
      'components/schemas',
      'components',
      'primitives',
      'expression',
      '.',
    ),
    'src/lib/base',
    'messages',
  ],
};

/** Folders that only the named paths may import. */
export const PRIVATE_FOLDERS = {
  // The schemas are incomplete until the catalog has joined them.
  'src/lib/platform/dsl/components/schemas': ['src/lib/platform/dsl/components'],
  // The host sees the desktop through the interface in `rarezaz/shell`.
  'rarezaz/shell/browser': ['rarezaz/shell', 'rarezaz/main/startup/program.ts'],
  'rarezaz/shell/dbus': ['rarezaz/shell'],
  'rarezaz/shell/x11': ['rarezaz/shell'],
  'rarezaz/shell/updates': ['rarezaz/shell'],
  'rarezaz/shell/os': ['rarezaz/shell', 'rarezaz/main/startup/program.ts'],
};

/** Who may import each package: an environment or a path. `node:` stands for all of Node's own modules. */
export const PACKAGES = {
  zod: ['pages', 'host', 'everywhere'],

  react: ['pages'],
  'react-dom': ['pages'],
  'use-intl': ['pages'],
  'icu-minify': ['src/i18n/page-texts.ts'],
  'lucide-react': ['pages'],
  'tailwind-merge': ['src/lib/platform/ui-kit/merge-class-names.ts'],
  'react-markdown': ['app-renderer'],
  'remark-gfm': ['app-renderer'],
  'remark-cjk-friendly': ['app-renderer'],
  'qrcode.react': ['app-renderer/components'],
  '@tanstack/react-table': ['app-renderer/components/data/table'],
  recharts: ['app-renderer/components/data/chart'],
  leaflet: ['app-renderer/components/data/map'],

  'node:': ['host'],
  'drizzle-orm': ['host'],
  fflate: ['host'],
  undici: ['src/lib/infra'],
  sharp: ['host'],
  acorn: ['src/lib/platform/operations'],
  '@e965/xlsx': ['src/lib/platform/operations/platform/file'],
  papaparse: ['src/lib/platform/operations/platform/file'],
  'pdfjs-dist': ['src/lib/platform/operations/platform/file'],
  '@napi-rs/keyring': ['rarezaz/shell'],
  'dbus-native': ['rarezaz/shell'],
  x11: ['rarezaz/shell'],
};
