import { DEEP_LINK_PROTOCOL } from '#rarezaz/shared/product.ts';
import type { DesktopShell } from '#rarezaz/shell/desktop-shell.ts';

/** What a link to the host asks for. */
export interface DeepLink {
  readonly route: string;
  /** Signs this device in to the service. */
  readonly token?: string;
}

const SCHEME = `${DEEP_LINK_PROTOCOL}://`;
const PACKAGE_ENDING = '.kivoapp';

/** By the link's action, given its first argument as it stands in the link. Other links mean nothing. */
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
    // Whoever wrote the link has encoded it wrongly.
    return undefined;
  }
}

/** Acts on what the desktop hands to the host. */
export interface Receiver {
  route(route: string): void;
  file(path: string): void;
  token(token: string): void;
}

/**
 * Takes the links and package files that the desktop hands to the host. What comes before the services stand waits for
 * them; everything reaches its receiver exactly once.
 */
export class LaunchRequests {
  #receiver: Receiver | undefined;
  #routes: string[] = [];
  #files: string[] = [];
  #token: string | undefined;

  constructor(shell: Pick<DesktopShell, 'on'>) {
    shell.on('open-url', url => this.#link(url));
    shell.on('open-file', path => this.#file(path));
    shell.on('second-start', argv => this.take(argv));
  }

  /** Whatever else stands on a command line, such as switches, is passed over. */
  take(argv: readonly string[]): void {
    for (const argument of argv) {
      if (argument.startsWith(SCHEME)) this.#link(argument);
      else if (argument.endsWith(PACKAGE_ENDING)) this.#file(argument);
    }
  }

  /**
   * Hands a waiting token to the receiver, and returns the routes and files that have waited, for the caller to deal with.
   * What comes from now on goes to the receiver at once.
   */
  begin(receiver: Receiver): { readonly routes: string[]; readonly files: readonly string[] } {
    this.#receiver = receiver;
    if (this.#token !== undefined) receiver.token(this.#token);
    const waiting = { routes: this.#routes, files: this.#files };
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
    if (this.#receiver) this.#receiver.route(link.route);
    else this.#routes.push(link.route);
  }

  #file(path: string): void {
    if (this.#receiver) this.#receiver.file(path);
    else this.#files.push(path);
  }
}
