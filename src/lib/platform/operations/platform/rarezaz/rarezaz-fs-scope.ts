// Decides which local paths an app may access. Pure functions of path and separator.
import type { RarezazFsScope } from '#platform/dsl/document/rarezaz.ts';

export type Separator = '/' | '\\';

const WIN_ABS = /^[A-Za-z]:[\\/]/;

/** Normalizes an absolute path, removing `.`, `..` and repeated separators. Returns null for a relative path. */
export function normalizeFsPath(raw: string, sep: Separator = '/'): string | null {
  let path = raw.trim();
  const onWindows = sep === '\\';
  const onShare = onWindows && path.startsWith('\\\\');
  if (!(onWindows ? onShare || WIN_ABS.test(path) : path.startsWith('/'))) return null;
  if (onWindows) path = path.replaceAll('/', '\\');
  const [head = '', ...parts] = path.split(sep);
  const kept: string[] = [];
  for (const part of parts) {
    if (part === '..') kept.pop();
    else if (part !== '' && part !== '.') kept.push(part);
  }
  return (onShare ? '\\\\' : head.toLowerCase() + sep) + kept.join(sep);
}

/** Whether the path is the root or lies beneath it. */
export function isWithin(root: string, path: string, sep: Separator): boolean {
  return path === root || path.startsWith(root.endsWith(sep) ? root : root + sep);
}

/**
 * Whether the path lies in an entry of the home folder that apps get only if the user has picked the entry itself: keys,
 * settings and programs that start at login. Some browsers keep their profiles in "snap".
 */
function isKeptFromApps(home: string, path: string, sep: Separator): boolean {
  const [entry = ''] = isWithin(home, path, sep) ? path.slice(home.length).split(sep).filter(Boolean) : [];
  return /^(\.|snap$)/.test(entry);
}

/** `home` is the home folder, which a folder dialog returns if the user picks nothing else. */
export function pickedCovers(granted: Iterable<string>, path: string, sep: Separator, home: string): boolean {
  const folder = normalizeFsPath(home, sep) ?? home;
  const isKept = isKeptFromApps(folder, path, sep);
  return Iterator.from(granted).some(root => isWithin(root, path, sep) && !(isKept && isWithin(root, folder, sep)));
}

/** The root folder of each named scope. */
export type FsRoots = Readonly<Record<Exclude<RarezazFsScope, 'picked'>, string>>;

export interface FsEnvironment {
  readonly roots: FsRoots;
  /** Outside every scope. */
  readonly privatePaths: readonly string[];
  /** Tests a normalised path. */
  readonly isPicked: (path: string) => boolean;
  readonly sep?: Separator;
}

export type FsScopeCheck =
  | { readonly ok: true; readonly path: string; readonly scope: RarezazFsScope }
  /** `path` is normalised unless it is relative. */
  | { readonly ok: false; readonly path: string; readonly reason: 'relative' | 'out_of_scope' };

const NARROWEST_FIRST = ['picked', 'documents', 'downloads', 'home'] as const;

export function checkFsScope(
  raw: string,
  declared: readonly RarezazFsScope[],
  { roots, privatePaths, isPicked, sep = '/' }: FsEnvironment,
): FsScopeCheck {
  const path = normalizeFsPath(raw, sep);
  if (path === null) return { ok: false, path: raw, reason: 'relative' };
  const normalized = (folder: string) => normalizeFsPath(folder, sep) ?? folder;
  if (privatePaths.some(each => isWithin(normalized(each), path, sep))) {
    return { ok: false, path, reason: 'out_of_scope' };
  }
  const rootOf = (scope: keyof FsRoots) => normalized(roots[scope]);
  const covers = (scope: RarezazFsScope) => {
    if (scope === 'picked') return isPicked(path);
    // Desktops without a Documents or Downloads folder report the home folder, which the app didn't ask for.
    if (scope !== 'home' && isWithin(rootOf(scope), rootOf('home'), sep)) return false;
    return isWithin(rootOf(scope), path, sep) && !(scope === 'home' && isKeptFromApps(rootOf('home'), path, sep));
  };
  const scope = NARROWEST_FIRST.find(name => declared.includes(name) && covers(name));
  return scope ? { ok: true, path, scope } : { ok: false, path, reason: 'out_of_scope' };
}
