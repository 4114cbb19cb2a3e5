import type { GuardMessage } from './wire.ts';

export interface GuardSettings {
  readonly origin: string;
  readonly sender: string;
  readonly receiver: string;
  /** Allows the DevTools and reload shortcuts. */
  readonly allowsDevShortcuts: boolean;
  readonly isMac: boolean;
  /** A selector for dialogs and menus. Keys pressed in them trigger no accelerator of the menu bar. */
  readonly keyOwners: string;
}

/** Key combinations to report, each as "key,control,meta,shift,alt". */
export interface GuardKeys {
  /** Intercepted before the page sees them. */
  readonly captured: readonly string[];
  /** Those of menu items, intercepted only if the page leaves them unhandled. */
  readonly accelerators: readonly string[];
}

/**
 * Blocks the browser's own shortcuts and context menu, and reports window events to the host. Runs in every frame, in
 * an isolated world that page scripts can't reach.
 *
 * @param keyOf Returns the key by which shortcuts know a key press.
 */
export function installPageGuard(keyOf: (event: KeyboardEvent) => string, settings: GuardSettings): void {
  const globals = globalThis as unknown as Record<string, unknown>;
  const report = (message: GuardMessage): void =>
    (globals[settings.sender] as ((text: string) => void) | undefined)?.(JSON.stringify(message));

  const isEmbedded = window.top !== window;

  let keys: GuardKeys = { captured: [], accelerators: [] };
  globals[settings.receiver] = (newKeys: GuardKeys): void => {
    keys = newKeys;
  };

  /** Reports the press if it is one of these combinations. An embedded page could fake one, so it must be trusted. */
  function interceptKey(event: KeyboardEvent, kind: 'key' | 'accelerator', combinations: readonly string[]): boolean {
    const { ctrlKey: control, metaKey: meta, shiftKey: shift, altKey: alt } = event;
    const key = keyOf(event);
    if (!event.isTrusted || !combinations.includes([key.toLowerCase(), control, meta, shift, alt].join())) return false;
    event.preventDefault();
    report({ kind, key, control, meta, shift, alt });
    return true;
  }

  /** Whether a focused text field needs the key for typing, moving the caret or the clipboard. */
  function editsText(event: KeyboardEvent): boolean {
    const { ctrlKey, metaKey, altKey } = event;
    const key = keyOf(event);
    const [target] = event.composedPath();
    if (!(target instanceof Element && target.matches(':read-write'))) return false;
    if (ctrlKey || metaKey) return /^([acvxyz]|Arrow.*|Home|End|Backspace|Delete|Insert)$/i.test(key);
    return !altKey && !/^(F\d+|Escape)$/.test(key);
  }

  let replacedAt = Number.NEGATIVE_INFINITY;
  /** Expires, because no event tells that the host has refused the new page, and Escape also closes dialogs. */
  const isBeingReplaced = (): boolean => performance.now() - replacedAt < 1000;

  const isForOverlay = ({ target }: KeyboardEvent): boolean =>
    target instanceof Element && target.closest(settings.keyOwners) !== null;

  /** Whether the key triggers a browser command, as opposed to text editing or caret movement. */
  function isBrowserCommand(event: KeyboardEvent): boolean {
    const { ctrlKey, metaKey, shiftKey, altKey } = event;
    const key = keyOf(event);
    const command = settings.isMac ? metaKey : ctrlKey;
    if (settings.allowsDevShortcuts && (key === 'F12' || key === 'F5' || (command && /^[rij]$/i.test(key))))
      return false;
    // Full screen, zoom and close are standard in every desktop program.
    if (key === 'F11' || (command && /^[-_=+0w]$/.test(key))) return false;
    // These open a context menu, or a field's list.
    const combination = `${altKey ? 'Alt+' : ''}${shiftKey ? 'Shift+' : ''}${key}`;
    if (!ctrlKey && !metaKey && /^(Shift\+F10|F4|Alt\+Arrow(Up|Down))$/.test(combination)) return false;
    if (/^F\d+$/.test(key) || key.startsWith('Browser')) return true;
    // While a page loads, Escape stops the load.
    if (key === 'Escape') return shiftKey || document.readyState !== 'complete' || isBeingReplaced();
    if (/^(Arrow|Home|End|Page|Backspace|Delete|Insert)/.test(key)) {
      return altKey ? !settings.isMac : key === 'Delete' && command && shiftKey;
    }
    // These type characters: Option on a Mac, the right Alt key elsewhere.
    if (event.getModifierState('AltGraph') || (settings.isMac && altKey && !metaKey)) return false;
    if (command) return !(shiftKey ? /^[vz]$/i : /^[abcivxyz]$/i).test(key);
    return altKey;
  }

  // Not `navigator.userActivation`: it expires, and the host's own scripts set it. These listeners come first, so the
  // host learns of an action before whatever the page does in response.
  const reportAction = (event: Event): void => {
    const isKeyPress = event instanceof KeyboardEvent;
    if (isKeyPress && (event.repeat || /^(Alt|AltGraph|Control|Meta|Shift)$/.test(event.key))) return;
    if (event.isTrusted) report({ kind: 'user-action' });
  };
  for (const type of ['pointerdown', 'keydown', 'drop']) window.addEventListener(type, reportAction, true);

  function afterPageHandlers(event: KeyboardEvent): void {
    const isForPage = event.defaultPrevented || editsText(event) || isForOverlay(event);
    if (!isForPage) interceptKey(event, 'accelerator', keys.accelerators);
    if (isBrowserCommand(event)) event.preventDefault();
  }
  window.addEventListener(
    'keydown',
    event => {
      if (interceptKey(event, 'key', keys.captured)) event.stopImmediatePropagation();
      // Added anew for each press, to run after the page's own listeners on `window` too.
      window.removeEventListener('keydown', afterPageHandlers);
      window.addEventListener('keydown', afterPageHandlers);
    },
    true,
  );
  window.addEventListener('contextmenu', event => event.preventDefault());

  function followLink(event: MouseEvent): void {
    const link = event.composedPath().find(node => node instanceof HTMLAnchorElement);
    if (event.defaultPrevented || !link?.href || event.button > 1) return;
    const wantsWindow =
      event.button === 1 ||
      event.ctrlKey ||
      event.metaKey ||
      event.shiftKey ||
      !['', '_self', '_top', '_parent'].includes(link.target);
    if (!wantsWindow && (isEmbedded || link.href.startsWith(`${settings.origin}/`))) return;
    event.preventDefault();
    // An embedded page may open only http(s) links, and only on a real click: no link spam, no access to app files.
    if (!isEmbedded || (event.isTrusted && /^https?:/.test(link.href))) report({ kind: 'link', url: link.href });
  }
  window.addEventListener('click', followLink);
  window.addEventListener('auxclick', followLink);

  if (isEmbedded) return;
  // Chromium would pass other schemes to an external protocol handler.
  navigation.addEventListener('navigate', event => {
    const { url, sameDocument } = event.destination;
    if (!sameDocument) replacedAt = performance.now();
    if (/^https?:/.test(url)) return;
    event.preventDefault();
    report({ kind: 'link', url });
  });
  for (const kind of ['focus', 'blur'] as const) {
    window.addEventListener(kind, event => event.target === window && report({ kind }));
  }
  if (document.hasFocus()) report({ kind: 'focus' });

  // Not every desktop reports window moves. The pointer must leave the page to drag the title bar, so check on
  // re-entry.
  const reportFrame = (): void => report({ kind: 'frame' });
  for (const type of ['resize', 'blur', 'focus', 'visibilitychange']) window.addEventListener(type, reportFrame);
  window.addEventListener('mouseover', event => event.relatedTarget === null && reportFrame());

  let title = '';
  const titleObserver = new MutationObserver(syncTitle);
  function syncTitle(): void {
    // Chromium would show the page's URL in place of a blank title.
    if (!document.title && title) document.title = title;
    if (document.title === title) return;
    title = document.title;
    report({ kind: 'title', title });
  }
  // The window stays hidden until it has a title, so don't wait for the page's scripts.
  const changes = { childList: true, characterData: true, subtree: true };
  titleObserver.observe(document, changes);
  document.addEventListener('DOMContentLoaded', () => {
    titleObserver.disconnect();
    titleObserver.observe(document.head, changes);
    syncTitle();
  });

  new PerformanceObserver(paints => {
    if (paints.getEntriesByName('first-contentful-paint').length > 0) report({ kind: 'painted' });
  }).observe({ type: 'paint' });

  const dark = matchMedia('(prefers-color-scheme: dark)');
  const reportDark = (): void => report({ kind: 'dark', isDark: dark.matches });
  dark.addEventListener('change', reportDark);
  reportDark();
}
