import { fileURLToPath } from 'node:url';
import { DEEP_LINK_PROTOCOL, LOGIN_ARGUMENT, PACKAGE_FILE_TYPE } from '#rarezaz/shared/product.ts';
import type { DesktopShell } from '#rarezaz/shell/desktop-shell.ts';

export interface DeepLink {
  readonly route: string;
  /** Signs this device in to the service. */
  readonly token?: string;
}

const SCHEME = `${DEEP_LINK_PROTOCOL}://`;

/** Keyed by the link's action; each receives the decoded first path segment. Unknown actions are ignored. */
const ACTIONS: ReadonlyMap<string, (argument: string) => DeepLink> = new Map([
  ['open', appId => ({ route: `/app/${encodeURIComponent(appId)}` })],
  ['install', appId => ({ route: `/install/${encodeURIComponent(appId)}` })],
  ['auth', token => ({ route: '/', token })],
]);

export function parseDeepLink(text: string): DeepLink | undefined {
  const url = URL.parse(text);
  const [argument] = url?.pathname.split('/').filter(Boolean) ?? [];
  if (url?.protocol !== `${DEEP_LINK_PROTOCOL}:` || !argument) return undefined;
  try {
    return ACTIONS.get(url.host)?.(decodeURIComponent(argument));
  } catch {
    // Malformed percent-encoding.
    return undefined;
  }
}

/** The package file that a command-line argument names. File managers pass it as a `file:` URL. */
function packagePath(argument: string): string | undefined {
  if (argument.startsWith(SCHEME)) return undefined;
  try {
    const path = argument.startsWith('file://') ? fileURLToPath(argument) : argument;
    // The desktop matches extensions case-insensitively.
    return path.toLowerCase().endsWith(`.${PACKAGE_FILE_TYPE.extension}`) ? path : undefined;
  } catch {
    // A malformed URL, or a file on another machine.
    return undefined;
  }
}

/** Handles launch requests. */
export interface Receiver {
  route(route: string): void;
  file(path: string): void;
  token(token: string): void;
}

interface QueuedRequests {
  readonly routes: string[];
  readonly files: readonly string[];
  /** Only the last one. */
  readonly token: string | undefined;
}

/**
 * Collects deep links and package files from the desktop. Requests that arrive before the services are ready are
 * queued; each is delivered exactly once.
 */
export class LaunchRequests {
  #receiver: Receiver | undefined;
  #routes: string[] = [];
  #files: string[] = [];
  #token: string | undefined;

  constructor(shell: Pick<DesktopShell, 'on'>) {
    shell.on('open-url', url => this.#link(url));
    shell.on('open-file', path => this.#file(path));
    shell.on('second-start', argv => {
      const isRequest = (argument: string) => argument.startsWith(SCHEME) || packagePath(argument) !== undefined;
      if (argv.some(argument => argument === LOGIN_ARGUMENT || isRequest(argument))) this.addArguments(argv);
      // The user has clicked the program's icon.
      else this.#route('/');
    });
  }

  /** Reads links and package files from a command line, ignoring all other arguments. */
  addArguments(argv: readonly string[]): void {
    for (const argument of argv) {
      if (argument.startsWith(SCHEME)) this.#link(argument);
      const path = packagePath(argument);
      if (path !== undefined) this.#file(path);
    }
  }

  /** Returns the queued requests for the caller to handle. Later ones go straight to the receiver. */
  begin(receiver: Receiver): QueuedRequests {
    this.#receiver = receiver;
    const waiting = { routes: this.#routes, files: this.#files, token: this.#token };
    this.#routes = [];
    this.#files = [];
    this.#token = undefined;
    return waiting;
  }

  #link(text: string): void {
    const link = parseDeepLink(text);
    if (!link) return;
    if (link.token !== undefined) {
      if (this.#receiver) this.#receiver.token(link.token);
      else this.#token = link.token;
    }
    this.#route(link.route);
  }

  #route(route: string): void {
    if (this.#receiver) this.#receiver.route(route);
    else this.#routes.push(route);
  }

  #file(path: string): void {
    if (this.#receiver) this.#receiver.file(path);
    else this.#files.push(path);
  }
}
