import { screenFor } from './routes.ts';
import { currentRoute } from './use-hash-route.ts';

/** The app whose document the route's screen interprets, if any. */
function appOnScreen(): string | undefined {
  const screen = screenFor(currentRoute());
  return screen.kind === 'launcher' ? undefined : `${screen.kind} ${screen.appId}`;
}

/**
 * Reloads the page when it leaves an app. The host lets a page that has shown one reach nothing else, since the app may
 * have left something behind. Call it before anything else follows the route.
 */
export function renewPageAfterApps(): void {
  let shown = appOnScreen();
  window.addEventListener('hashchange', event => {
    const next = appOnScreen();
    if (shown !== undefined && next !== shown) {
      event.stopImmediatePropagation();
      location.reload();
    }
    shown ??= next;
  });
}
