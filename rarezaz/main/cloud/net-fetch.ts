import type { DesktopShell } from '#rarezaz/shell/desktop-shell.ts';

let installed = false;

/** Routes the global `fetch` through the shell's network stack. */
export function installNetFetch(shell: Pick<DesktopShell, 'isReady' | 'netFetch'>): void {
  if (installed) return;
  installed = true;
  globalThis.fetch = throughShell(shell, globalThis.fetch);
}

/** Wraps `fetch` to use the shell's network. Non-HTTP URLs, and calls before the shell is ready, go to `fallback`. */
export function throughShell(shell: Pick<DesktopShell, 'isReady' | 'netFetch'>, fallback: typeof fetch): typeof fetch {
  return async (input, init) => {
    const url = input instanceof Request ? input.url : String(input);
    if (!shell.isReady || !/^https?:/i.test(url)) return fallback(input, init);
    const response = await shell.netFetch(input instanceof Request ? input : url, init);
    if (response.url === '') Object.defineProperty(response, 'url', { value: url });
    return response;
  };
}
