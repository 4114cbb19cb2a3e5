// Holds the shape of the house: which folder may import which, and that no imports run in a circle.
import { readdirSync, readFileSync, statSync } from 'node:fs';
import { builtinModules } from 'node:module';
import { dirname, join, relative, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';

const root = resolve(fileURLToPath(import.meta.url), '../..');
const aliases = Object.entries(JSON.parse(readFileSync(join(root, 'package.json'), 'utf8')).imports);

// From the top down: a file may import from its own layer and from those below it.
// The shared group is below everything else, pages and host alike.
const pages = ['rarezaz/renderer', 'src/lib/platform/builder-ui', 'app-renderer', 'src/lib/platform/ui-kit'];
const host = [
  'rarezaz/main',
  'rarezaz/runner',
  'rarezaz/shell',
  'rarezaz/bridge',
  'src/lib/infra/control-plane',
  'src/lib/platform/ulvo',
  'src/lib/platform/operations',
  'src/lib/modules',
  'src/lib/infra',
];
const shared = [
  'rarezaz/shared',
  'src/lib/platform/headless',
  'src/lib/platform/runtime',
  'src/lib/platform/agent',
  'src/i18n',
  'src/lib/platform/dsl',
  'src/lib/base',
  'messages',
];
const nodeModules = new Set([...builtinModules, ...builtinModules.map(name => `node:${name}`)]);
const hostPackages = /^(drizzle-orm|sharp|x11|unpdf|papaparse|@e965\/xlsx|playwright-core)(\/|$)/;
const uiPackages =
  /^(react|react-dom|recharts|leaflet|@tanstack\/react-table|react-markdown|remark-gfm|qrcode\.react|use-intl)(\/|$)/;
// Thin React hooks may stand beside the core they subscribe to, in files of their own.
const hookFile = /(\.tsx|\/use-[a-z0-9-]+\.ts|\/[a-z0-9-]*hooks?\.ts)$/;

const place = (group, file) => group.findIndex(folder => file.startsWith(`${folder}/`));
const isTest = file => /\.test\.tsx?$/.test(file) || /^(test|bench|scripts|demo-service)\//.test(file);

/** Says why `file` may not import `target` (a path in the project), or nothing. */
function forbiddenFile(file, target) {
  if (isTest(file)) return undefined;
  if (isTest(target)) return 'only tests may import tests';
  for (const [group, others] of [
    [shared, [...pages, ...host]],
    [pages, host],
    [host, pages],
  ]) {
    const from = place(group, file);
    if (from < 0) continue;
    if (place(others, target) >= 0) return 'that side is out of reach from here';
    const to = place(group, target);
    if (to >= 0 && to < from) return `${group[to]} is above ${group[from]}`;
  }
  return undefined;
}

/** Says why `file` may not import the package or Node module `name`, or nothing. */
function forbiddenPackage(file, name) {
  if (isTest(file)) return undefined;
  const everywhere = place(shared, file) >= 0;
  if (place(host, file) >= 0 && uiPackages.test(name)) return 'the host process has no UI framework';
  if ((everywhere || place(pages, file) >= 0) && (nodeModules.has(name) || hostPackages.test(name)))
    return 'this code also runs in pages';
  if (everywhere && uiPackages.test(name) && !hookFile.test(file)) return 'the core has no UI framework';
  return undefined;
}

function sourceFiles(folder) {
  return readdirSync(folder).flatMap(name => {
    const path = join(folder, name);
    if (statSync(path).isDirectory()) return sourceFiles(path);
    return /\.(tsx?|js)$/.test(name) ? [path] : [];
  });
}

const statement =
  /^\s*(?:import|export)\s+(?:type\s+)?(?:[\w*{][^'";]*?\sfrom\s+)?['"]([^'"]+)['"]|\bimport\(\s*['"]([^'"]+)['"]\s*\)/gm;

function resolveImport(file, name) {
  if (name.startsWith('.')) return relative(root, resolve(root, dirname(file), name));
  for (const [alias, target] of aliases) {
    const prefix = alias.slice(0, -1);
    if (name.startsWith(prefix)) return join(target.slice(0, -1), name.slice(prefix.length));
  }
  return undefined;
}

const graph = new Map();
const faults = [];
for (const folder of ['src', 'app-renderer', 'rarezaz', 'test', 'bench', 'scripts', 'demo-service']) {
  if (!statSync(join(root, folder), { throwIfNoEntry: false })) continue;
  for (const path of sourceFiles(join(root, folder))) {
    const file = relative(root, path);
    const edges = [];
    for (const [, fixed, lazy] of readFileSync(path, 'utf8').matchAll(statement)) {
      const name = fixed ?? lazy;
      const target = resolveImport(file, name);
      const why = target ? forbiddenFile(file, target) : forbiddenPackage(file, name);
      if (why) faults.push(`${file} imports ${name}: ${why}`);
      if (target && fixed) edges.push(target);
    }
    graph.set(file, edges);
  }
}

const done = new Set();
function findCircles(file, trail) {
  const start = trail.indexOf(file);
  if (start >= 0) {
    faults.push(`circle: ${[...trail.slice(start), file].join(' -> ')}`);
    return;
  }
  if (done.has(file)) return;
  for (const next of graph.get(file) ?? []) findCircles(next, [...trail, file]);
  done.add(file);
}
for (const file of graph.keys()) findCircles(file, []);

for (const fault of faults) console.error(fault);
console.log(faults.length ? `imports: ${faults.length} faults` : `imports: ${graph.size} files in order`);
process.exitCode = faults.length ? 1 : 0;
