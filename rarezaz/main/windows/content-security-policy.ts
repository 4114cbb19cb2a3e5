import { GOOGLE_FONTS } from '#platform/dsl/design/fonts.ts';
import { ASSET_PROTOCOL, MAP_TILE_HOST } from '#rarezaz/shared/product.ts';
import type { DesktopShell } from '#rarezaz/shell/desktop-shell.ts';

/** The CSP of the host's pages. The dev server needs inline scripts, eval and a WebSocket for hot reloading. */
export function contentSecurityPolicy(cloudUrl: string, devServer?: string): string {
  const assets = `${ASSET_PROTOCOL}:`;
  const [styles, fonts] = GOOGLE_FONTS;
  const tiles = [`https://${MAP_TILE_HOST}`, `https://*.${MAP_TILE_HOST}`];
  const directives = {
    'default-src': ["'self'", assets],
    'script-src': ["'self'", ...(devServer ? ["'unsafe-inline'", "'unsafe-eval'"] : [])],
    'style-src': ["'self'", "'unsafe-inline'", styles],
    'font-src': ["'self'", 'data:', fonts],
    'img-src': ["'self'", 'data:', 'blob:', assets, 'https:'],
    'media-src': ["'self'", 'blob:', assets, 'https:'],
    'connect-src': ["'self'", assets, cloudUrl, ...(devServer ? [devServer, 'ws://localhost:*'] : []), ...tiles],
    'frame-src': ['https:'],
    'object-src': ["'none'"],
    'base-uri': ["'self'"],
  };
  return Object.entries(directives)
    .map(([name, sources]) => [name, ...sources].join(' '))
    .join('; ');
}

/** Adds the policy to the host's own pages only; other responses are left unchanged. */
export function installContentSecurityPolicy(shell: DesktopShell, cloudUrl: string, devServer?: string): void {
  const policy = contentSecurityPolicy(cloudUrl, devServer);
  const own = `${shell.pageOrigin}/`;
  shell.setResponseHeaders((url, headers) =>
    url.startsWith(own) ? { ...headers, 'Content-Security-Policy': policy } : headers,
  );
}
