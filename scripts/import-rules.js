// Applies the tables of `layers.js` to one import. Each function returns the reason for a refusal, or undefined.
import { dirname } from 'node:path/posix';
import { LAYERS, PACKAGES, PRIVATE_FOLDERS } from './layers.js';

const layers = new Map(
  Object.entries(LAYERS).flatMap(([environment, paths]) =>
    paths.map((path, depth) => [path, { path, environment, depth }]),
  ),
);

const isInside = (file, path) => file === path || file.startsWith(`${path}/`);

/** Tests and tools are outside the layers and may import anything. */
const isDevelopmentOnly = file => /\.test\.(js|tsx?)$/.test(file) || /^(test|bench|scripts)\//.test(file);

/** The entry for the file itself, else for its folder. */
const layerOf = file => layers.get(file) ?? layers.get(dirname(file));

export function checkLocation(file) {
  return isDevelopmentOnly(file) || layerOf(file) ? undefined : 'its folder is not listed in scripts/layers.js';
}

export function checkFileImport(file, target, isLoadedOnUse = false) {
  if (isDevelopmentOnly(file)) return undefined;
  if (isDevelopmentOnly(target)) return 'only tests and tools may import tests and tools';
  const from = layerOf(file);
  const to = layerOf(target);
  // A source file without a layer is reported once, by `checkLocation`.
  if (!from || !to) return undefined;

  for (const [folder, importers] of Object.entries(PRIVATE_FOLDERS)) {
    if (isInside(target, folder) && !importers.some(path => isInside(file, path))) return `${folder} is private`;
  }
  if (from.environment === to.environment)
    return to.depth < from.depth ? `${to.path} is above ${from.path}` : undefined;
  if (to.environment === 'everywhere' || (from.environment === 'service' && to.environment === 'host'))
    return undefined;
  if (from.environment === 'host' && to.environment === 'service')
    return isLoadedOnUse ? undefined : '"host" loads "service" only with `import()`';
  return `"${from.environment}" can't import from "${to.environment}"`;
}

export function checkPackageImport(file, specifier) {
  if (isDevelopmentOnly(file)) return undefined;
  const [name] = /^node:|^(@[^/]+\/)?[^/]+/.exec(specifier);
  const importers = Object.hasOwn(PACKAGES, name) ? PACKAGES[name] : [];
  const environment = layerOf(file)?.environment;
  const isAllowed = importers.some(
    importer =>
      importer === environment || (importer === 'host' && environment === 'service') || isInside(file, importer),
  );
  return isAllowed ? undefined : 'scripts/layers.js does not allow this package here';
}
