import type { DesktopShell } from '#rarezaz/shell/desktop-shell.ts';

let installed = false;

/** From now on everything in this process that calls `fetch` goes through the desktop's network. */
export function installNetFetch(shell: Pick<DesktopShell, 'isReady' | 'netFetch'>): void {
  if (installed) return;
  installed = true;
  globalThis.fetch = throughShell(shell, globalThis.fetch);
}

/** `fetch` over the shell's network; what is no web address, or comes before the shell is ready, goes to `before`. */
export function throughShell(shell: Pick<DesktopShell, 'isReady' | 'netFetch'>, before: typeof fetch): typeof fetch {
  return async (input, init) => {
    const url = input instanceof Request ? input.url : String(input);
    if (!shell.isReady || !/^https?:/i.test(url)) return before(input, init);
    const response = await shell.netFetch(input instanceof Request ? input : url, init);
    if (response.url === '') Object.defineProperty(response, 'url', { value: url });
    return response;
  };
}
