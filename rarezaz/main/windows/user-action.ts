import type { ShellPage } from '#rarezaz/shell/desktop-shell.ts';

/**
 * Whether the page may open or save `url` now. Each time takes one user action, so an app can't flood the browser or
 * the downloads folder from `onMount` or a timer.
 */
export function mayFollowLink(page: ShellPage, url: string): boolean {
  if (page.consumeUserAction()) return true;
  // The query and fragment may hold the app's data.
  console.warn(`[links] dropped, no user action: ${url.replace(/[?#].*/s, '').slice(0, 200)}`);
  return false;
}
