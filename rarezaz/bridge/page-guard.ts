import type { GuardMessage } from './wire.ts';

export interface GuardSettings {
  readonly origin: string;
  readonly sender: string;
  readonly receiver: string;
  /** Leaves the browser's tools for developers within reach. */
  readonly forDevelopers: boolean;
  readonly isMac: boolean;
}

/**
 * Keeps the browser's own commands and menus away from the host's windows and tells the host what happens to them. Runs
 * in every frame, in a world that the frame's scripts can't reach.
 */
export function installPageGuard(settings: GuardSettings): void {
  const globals = globalThis as unknown as Record<string, unknown>;
  const tell = (message: GuardMessage): void =>
    (globals[settings.sender] as ((text: string) => void) | undefined)?.(JSON.stringify(message));

  const isEmbedded = window.top !== window;

  let captured: readonly string[] = [];
  const combination = (event: KeyboardEvent): string =>
    [event.key.toLowerCase(), event.ctrlKey, event.metaKey, event.shiftKey, event.altKey].join();
  globals[settings.receiver] = (combinations: readonly string[]): void => {
    captured = combinations;
  };

  /** Whether the browser would do something of its own with the key, other than edit or move in a text. */
  function isBrowserCommand(event: KeyboardEvent): boolean {
    const { key, ctrlKey, metaKey, shiftKey, altKey } = event;
    const command = settings.isMac ? metaKey : ctrlKey;
    if (settings.forDevelopers && (key === 'F12' || key === 'F5' || (command && /^[rij]$/i.test(key)))) return false;
    // Windows of every program fill the screen, size their text and close with these.
    if (key === 'F11' || (command && /^[-_=+0w]$/.test(key))) return false;
    if (/^F\d+$/.test(key) || key.startsWith('Browser')) return true;
    if (key === 'Escape') return shiftKey;
    if (/^(Arrow|Home|End|Page|Backspace|Delete|Insert)/.test(key)) {
      return altKey ? !settings.isMac : key === 'Delete' && command && shiftKey;
    }
    // These type characters: Option on a Mac, the right Alt key elsewhere.
    if (event.getModifierState('AltGraph') || (settings.isMac && altKey && !metaKey)) return false;
    if (command) return !(shiftKey ? /^[vz]$/i : /^[abcivxyz]$/i).test(key);
    return altKey;
  }

  window.addEventListener(
    'keydown',
    event => {
      if (!captured.includes(combination(event))) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      const { key, ctrlKey: control, metaKey: meta, shiftKey: shift, altKey: alt } = event;
      tell({ kind: 'key', key, control, meta, shift, alt });
    },
    true,
  );
  // The page's own handlers come first: what they have dealt with is theirs.
  window.addEventListener('keydown', event => isBrowserCommand(event) && event.preventDefault());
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
    // A foreign page may not open one address after the other by itself, nor reach for files of apps.
    if (!isEmbedded || (event.isTrusted && /^https?:/.test(link.href))) tell({ kind: 'link', url: link.href });
  }
  window.addEventListener('click', followLink);
  window.addEventListener('auxclick', followLink);

  if (isEmbedded) return;
  // The browser hands addresses that it can't show to whatever program of the desktop takes them.
  navigation.addEventListener('navigate', event => {
    const { url } = event.destination;
    if (/^https?:/.test(url)) return;
    event.preventDefault();
    tell({ kind: 'link', url });
  });
  for (const kind of ['focus', 'blur'] as const) {
    window.addEventListener(kind, event => event.target === window && tell({ kind }));
  }
  if (document.hasFocus()) tell({ kind: 'focus' });

  // Not every desktop reports that a window was moved. But the pointer has to leave the page for its title bar.
  const tellFrame = (): void => tell({ kind: 'frame' });
  for (const type of ['resize', 'blur', 'focus', 'visibilitychange']) window.addEventListener(type, tellFrame);
  window.addEventListener('mouseover', event => event.relatedTarget === null && tellFrame());

  document.addEventListener('DOMContentLoaded', () => {
    let { title } = document;
    tell({ kind: 'title', title });
    new MutationObserver(() => {
      if (document.title === title) return;
      title = document.title;
      tell({ kind: 'title', title });
    }).observe(document.head, { childList: true, characterData: true, subtree: true });
  });

  const dark = matchMedia('(prefers-color-scheme: dark)');
  const tellDark = (): void => tell({ kind: 'dark', isDark: dark.matches });
  dark.addEventListener('change', tellDark);
  tellDark();
}
