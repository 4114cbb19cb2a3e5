// Brings a machine to the point where the project runs. Plain JavaScript for whatever Node the machine has (18 or later);
// everything after it runs on the Node that the project brings as a package.
import { spawnSync } from 'node:child_process';
import {
  accessSync,
  constants,
  copyFileSync,
  existsSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
} from 'node:fs';
import { delimiter, join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';

export const root = resolve(fileURLToPath(import.meta.url), '../..');
const modules = join(root, 'node_modules');
const windows = process.platform === 'win32';

/** The Node of the project, which runs the host, the tests and the tools. */
export const node = join(modules, 'node', 'bin', windows ? 'node.exe' : 'node');

const browserNames = ['chromium', 'chromium-browser', 'google-chrome-stable', 'google-chrome', 'chrome'];
const browserPlaces = {
  darwin: [
    '/Applications/Chromium.app/Contents/MacOS/Chromium',
    '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
  ],
  win32: [process.env.PROGRAMFILES, process.env['PROGRAMFILES(X86)'], process.env.LOCALAPPDATA]
    .filter(Boolean)
    .flatMap(folder => [
      `${folder}\\Chromium\\Application\\chrome.exe`,
      `${folder}\\Google\\Chrome\\Application\\chrome.exe`,
    ]),
};

/** Ends the start with one sentence that tells the person what to do. */
function giveUp(sentence) {
  console.error(sentence);
  process.exit(1);
}

function run(command, args, options = {}) {
  return spawnSync(command, args, { cwd: root, stdio: 'inherit', shell: windows, ...options }).status === 0;
}

function installPackages() {
  const lock = join(root, 'package-lock.json');
  const installed = join(modules, '.installed-lock.json');
  if (existsSync(node) && existsSync(installed) && readFileSync(installed).equals(readFileSync(lock))) return;
  console.log('Installing packages…');
  const options = `${process.env.NODE_OPTIONS ?? ''} --require "${join(root, 'scripts', 'as-project-node.cjs')}"`;
  if (!run('npm', ['ci', '--no-audit', '--no-fund'], { env: { ...process.env, NODE_OPTIONS: options } }))
    giveUp('The packages could not be installed: see the message of npm above.');
  // An npm that doesn't run approved install scripts leaves the package without its program.
  if (!existsSync(node) && !run(process.execPath, ['installArchSpecificPackage.js'], { cwd: join(modules, 'node') }))
    giveUp('The package "node" could not be set up: run "npm rebuild node" and start again.');
  copyFileSync(lock, installed);
}

function isProgram(path) {
  try {
    accessSync(path, constants.X_OK);
    return statSync(path).isFile();
  } catch {
    return false;
  }
}

/** The Chromium that draws the windows: the one named in KIVO_BROWSER, else the first on this machine. */
export function findBrowser() {
  const chosen = process.env.KIVO_BROWSER;
  if (chosen) return isProgram(chosen) ? chosen : giveUp(`KIVO_BROWSER names no program: ${chosen}`);
  const onPath = (process.env.PATH ?? '')
    .split(delimiter)
    .flatMap(folder => browserNames.map(name => join(folder, windows ? `${name}.exe` : name)));
  return [...onPath, ...(browserPlaces[process.platform] ?? [])].find(isProgram);
}

/** Installs the browser, and what shows dialogs and opens links beside it, where this takes no question to the person. */
function installBrowser() {
  const isRoot = process.getuid?.() === 0;
  if (existsSync('/usr/bin/apt-get') && (isRoot || run('sudo', ['-n', 'true'], { stdio: 'ignore' }))) {
    console.log('Installing Chromium…');
    for (const args of [['update'], ['install', '-y', 'chromium', 'xdg-utils', 'zenity']]) {
      const [program, ...rest] = [...(isRoot ? [] : ['sudo', '-n']), 'apt-get', '-qq', ...args];
      run(program, rest, { env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' } });
    }
  }
  return findBrowser() ?? giveUp('Install Chromium, or name a Chromium program in KIVO_BROWSER, and start again.');
}

/** Installs what is missing. Returns the environment in which the project's programs run. */
export function setUp() {
  installPackages();
  const KIVO_BROWSER = findBrowser() ?? installBrowser();
  return { ...process.env, KIVO_BROWSER, PATH: join(modules, '.bin') + delimiter + process.env.PATH };
}

/** All that the pages can be made of, as the import rules allow it. */
const pageSources = [
  'app-renderer',
  'messages',
  'src/i18n',
  'src/lib/base',
  'src/lib/platform',
  'rarezaz/renderer',
  'rarezaz/shared',
  'package-lock.json',
  'vite.config.ts',
];

function newestChange(path) {
  if (/\.test\.tsx?$/.test(path)) return 0;
  const stat = statSync(path);
  if (!stat.isDirectory()) return stat.mtimeMs;
  return Math.max(stat.mtimeMs, ...readdirSync(path).map(name => newestChange(join(path, name))));
}

const pages = join(root, 'dist', 'pages');

function pagesAreNew() {
  const built = join(pages, 'index.html');
  const sources = pageSources.map(name => join(root, name)).filter(existsSync);
  return existsSync(built) && statSync(built).mtimeMs > Math.max(...sources.map(newestChange));
}

/** Bundles the pages of the host's windows, unless that was done since they last changed. */
export function buildPages(env) {
  if (pagesAreNew()) return;
  console.log('Building the pages…');
  // A start and a run of the tests may do so at the same moment, while a third one shows the pages.
  const made = `${pages}-${process.pid}`;
  const options = ['--logLevel', 'warn', '--outDir', made, '--emptyOutDir', '--bypass-lock'];
  if (!run(node, [join(modules, 'vite', 'bin', 'vite.js'), 'build', ...options], { env }))
    giveUp('The pages could not be built: see the message above.');
  if (!pagesAreNew()) {
    rmSync(pages, { recursive: true, force: true });
    renameSync(made, pages);
  }
  rmSync(made, { recursive: true, force: true });
}
