// Checks every import against `layers.js`, and that static imports form no cycle.
import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path/posix';
import { checkFileImport, checkLocation, checkPackageImport } from './import-rules.js';
import { root } from './setup.js';

const NOT_SOURCES = /^(\..*|node_modules|dist|my-apps)$/;
const IMPORT =
  /^\s*(?:import|export)\s+(type\s+)?(?:[\w*{][^'";]*?\sfrom\s+)?['"]([^'"]+)['"]|\bimport\(\s*['"]([^'"]+)['"]\s*[,)]/gm;

const read = file => readFileSync(join(root, file), 'utf8');
const aliases = Object.entries(JSON.parse(read('package.json')).imports);

/** The top folder itself holds only the tools' configuration. */
function sourceFiles(folder) {
  return readdirSync(join(root, folder), { withFileTypes: true }).flatMap(entry => {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) return NOT_SOURCES.test(entry.name) ? [] : sourceFiles(path);
    return folder !== '.' && /\.(tsx?|js)$/.test(path) ? [path] : [];
  });
}

/** The project file that a specifier names; undefined for a package. */
function resolveImport(file, specifier) {
  if (specifier.startsWith('.')) return join(dirname(file), specifier);
  for (const [alias, target] of aliases) {
    const prefix = alias.slice(0, -1);
    if (specifier.startsWith(prefix)) return join(target.slice(0, -1), specifier.slice(prefix.length));
  }
  return undefined;
}

const staticImports = new Map();
const violations = [];
for (const file of sourceFiles('.')) {
  const misplaced = checkLocation(file);
  if (misplaced) violations.push(`${file}: ${misplaced}`);
  const targets = [];
  for (const [, isType, eager, lazy] of read(file).matchAll(IMPORT)) {
    const specifier = eager ?? lazy;
    const target = resolveImport(file, specifier);
    const refusal = target
      ? checkFileImport(file, target, Boolean(isType || lazy))
      : checkPackageImport(file, specifier);
    if (refusal && !misplaced) violations.push(`${file} imports ${specifier}: ${refusal}`);
    if (target && eager) targets.push(target);
  }
  staticImports.set(file, targets);
}

const visited = new Set();
function findCycles(file, trail) {
  const start = trail.indexOf(file);
  if (start >= 0) {
    violations.push(`cycle: ${[...trail.slice(start), file].join(' -> ')}`);
    return;
  }
  if (visited.has(file)) return;
  for (const next of staticImports.get(file) ?? []) findCycles(next, [...trail, file]);
  visited.add(file);
}
for (const file of staticImports.keys()) findCycles(file, []);

for (const violation of violations) console.error(violation);
process.exitCode = violations.length ? 1 : 0;
