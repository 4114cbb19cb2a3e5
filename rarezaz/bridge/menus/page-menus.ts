import type { MenuList } from './menu-list.ts';
import type { MenuClosed, MenuCommand, MenuEntry } from './menu-protocol.ts';

export interface MenuSettings {
  /** Name of the global function that sends to the host. */
  readonly sender: string;
  /** Name of the global function through which the host sends commands. */
  readonly receiver: string;
  readonly menuStyles: string;
  readonly pageStyles: string;
}

/**
 * Renders a window's menu bar and context menus, since Chromium has no native ones to offer. Runs in the top frame's
 * isolated world, in a closed shadow root. Injected as source text, so it must not reference anything outside itself.
 */
export function installPageMenus(List: typeof MenuList, settings: MenuSettings): void {
  if (window.top !== window) return;
  /** Lets the pointer cross other rows on its way into an open submenu. */
  const HOVER_DELAY_MS = 200;
  /** A release this soon after a menu has opened belongs to the click that opened it. */
  const CLICK_MS = 500;
  const globals = globalThis as unknown as Record<string, unknown>;
  const styleSheet = (text: string): CSSStyleSheet => {
    const sheet = new CSSStyleSheet();
    sheet.replaceSync(text);
    return sheet;
  };

  const container = document.createElement('kivo-menus');
  const root = container.attachShadow({ mode: 'closed' });
  root.adoptedStyleSheets = [styleSheet(settings.menuStyles)];
  // Open menus live in a modal dialog that covers the window: a popover takes no clicks above the page's own modal.
  const layer = root.appendChild(document.createElement('dialog'));

  let bar: MenuList | undefined;
  /** The bar or the context menu, followed by its open submenus. Empty while no menu is open. */
  const lists: MenuList[] = [];
  let popup: number | undefined;
  let pointer = { x: 0, y: 0 };
  let hoverTimer: number | undefined;
  const viewport = () => `${innerWidth}x${innerHeight}`;
  let openedIn = '';
  /** Until this time, releasing the pointer over an entry chooses nothing. */
  let openingUntil = 0;

  function open(first: MenuList): void {
    close();
    lists.push(first);
    openedIn = viewport();
    openingUntil = performance.now() + CLICK_MS;
    // The bar moves along, since everything outside a modal dialog is inert.
    layer.append(first.element);
    layer.showModal();
  }

  function close(choice?: MenuEntry): void {
    const [first] = lists;
    if (!first) return;
    activate(0, -1);
    lists.length = 0;
    // Returns the focus to the page before the host acts on the choice.
    layer.close();
    if (first === bar) root.append(first.element);
    else first.element.remove();
    const message: MenuClosed = { kind: 'menu-closed', popup, choice: choice?.id };
    popup = undefined;
    (globals[settings.sender] as (text: string) => void)(JSON.stringify(message));
  }

  /** Highlights an entry of the list at that depth, and closes the submenus below it. */
  function activate(depth: number, index: number): void {
    clearTimeout(hoverTimer);
    for (const list of lists.splice(depth + 1)) list.element.remove();
    const list = lists[depth];
    if (list?.activeRow?.ariaExpanded) list.activeRow.ariaExpanded = 'false';
    list?.activate(index);
  }

  /** Like `activate`, but also opens the entry's submenu. Returns that submenu. */
  function expand(depth: number, index: number): MenuList | undefined {
    activate(depth, index);
    const parent = lists[depth];
    const { activeEntry, activeRow } = parent ?? {};
    if (!activeEntry?.submenu?.length || !activeRow) return undefined;
    const list = new List('menu', activeEntry.submenu);
    list.element.ariaLabel = activeEntry.label;
    activeRow.ariaExpanded = 'true';
    lists.push(list);
    layer.append(list.element);
    const row = activeRow.getBoundingClientRect();
    if (parent === bar) list.placeBelow(row);
    // Aligns the first entry with the row, across the menu's padding.
    else list.placeBeside(new DOMRect(row.x - 2, row.y - 5, row.width + 4));
    return list;
  }

  /** Opens a submenu for the keyboard, with its first entry highlighted. */
  function enter(depth: number, index: number): void {
    const submenu = expand(depth, index);
    submenu?.activate(submenu.find(1));
  }

  function onKeyDown({ key, ctrlKey, altKey, metaKey }: KeyboardEvent, list: MenuList): void {
    const depth = lists.indexOf(list);
    const entry = list.activeEntry;
    const isInBar = lists[0] === bar;
    const isSubmenu = depth > (isInBar ? 1 : 0);
    const leave = () => activate(depth - 1, lists[depth - 1]?.activeIndex ?? -1);
    const moveInBar = (step: 1 | -1) => isInBar && bar && enter(0, bar.find(step));

    if (key === 'ArrowDown' || key === 'ArrowUp') activate(depth, list.find(key === 'ArrowDown' ? 1 : -1));
    else if (key === 'Home' || key === 'End') activate(depth, list.find(key === 'Home' ? 1 : -1, -1));
    else if (entry?.submenu && list !== bar && ['ArrowRight', 'Enter', ' '].includes(key))
      enter(depth, list.activeIndex);
    else if (isSubmenu && (key === 'ArrowLeft' || key === 'Escape')) leave();
    else if (key === 'ArrowRight' || key === 'ArrowLeft') moveInBar(key === 'ArrowRight' ? 1 : -1);
    else if (key === 'Enter' || key === ' ') close(entry);
    else if (key === 'Escape' || key === 'Tab' || key === 'F10') close();
    else if (key.length === 1 && !ctrlKey && !altKey && !metaKey) {
      const index = list.find(1, list.activeIndex, key.toLowerCase());
      if (index >= 0) activate(depth, index);
    }
  }

  /** The list under the pointer, and the index of the row there (-1 between rows). */
  function hitTest({ target }: Event): { readonly list: MenuList; readonly index: number } | undefined {
    const list = (lists.length > 0 ? lists : [bar]).find(each => each?.element.contains(target as Node));
    return list && { list, index: [...list.element.children].findIndex(row => row.contains(target as Node)) };
  }

  root.addEventListener('pointerdown', event => {
    const { list, index = -1 } = hitTest(event) ?? {};
    if (!list || (list === bar && (index < 0 || index === list.activeIndex))) return close();
    if (lists.length === 0) open(list);
    // Between rows is the scrollbar.
    const opened = index >= 0 && expand(lists.indexOf(list), index);
    openingUntil = opened ? event.timeStamp + CLICK_MS : 0;
  });
  root.addEventListener('pointermove', event => {
    const { list, index = -1 } = hitTest(event) ?? {};
    clearTimeout(hoverTimer);
    if (!list || !lists.includes(list) || index < 0 || index === list.activeIndex) return;
    const depth = lists.indexOf(list);
    if (list === bar || list === lists.at(-1)) expand(depth, index);
    else hoverTimer = window.setTimeout(expand, HOVER_DELAY_MS, depth, index);
  });
  root.addEventListener('pointerup', event => {
    if (event.timeStamp < openingUntil) return;
    const { list, index } = hitTest(event) ?? {};
    // If the opening click took longer, choose only an entry that the pointer has moved to.
    const entry = index === list?.activeIndex ? list?.activeEntry : undefined;
    if (entry && !entry.submenu) close(entry);
  });
  // Keeps the page's focus and selection, which the Edit menu acts on.
  root.addEventListener('mousedown', event => event.preventDefault());

  window.addEventListener(
    'keydown',
    event => {
      const list = lists.at(-1);
      if (!list) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      // A held key would close the menu that it has opened.
      if (!event.repeat || event.key.startsWith('Arrow')) onKeyDown(event, list);
    },
    true,
  );
  // The keyboard's menu key fires only 'contextmenu', at the focused element.
  for (const type of ['pointermove', 'pointerdown', 'contextmenu'] as const) {
    window.addEventListener(type, ({ clientX: x, clientY: y }) => (pointer = { x, y }), true);
  }
  window.addEventListener('blur', () => close());
  // The event only comes with the next frame, by when a menu may have opened that already fits the new size.
  window.addEventListener('resize', () => viewport() !== openedIn && close());

  function setBar(entries: readonly MenuEntry[]): void {
    if (!bar) document.adoptedStyleSheets.push(styleSheet(settings.pageStyles));
    const openPath = lists[0] === bar ? lists.map(list => list.activeIndex) : [];
    const previous = bar;
    bar = new List('menubar', entries);
    if (previous) previous.element.replaceWith(bar.element);
    else root.append(bar.element);
    if (openPath.length === 0) return;
    // An app can update its menus at any time; the open one stays open.
    lists[0] = bar;
    for (const [depth, index] of openPath.entries()) (depth < openPath.length - 1 ? expand : activate)(depth, index);
  }

  function run(command: MenuCommand): void {
    if (!container.isConnected) document.documentElement.append(container);
    if (command.kind === 'set-bar') {
      setBar(command.entries);
    } else if (command.kind === 'open-popup') {
      const list = new List('menu', command.entries);
      open(list);
      popup = command.popup;
      list.placeBeside(new DOMRect(pointer.x - 1, pointer.y + 1, 2));
      list.activate(-1);
    } else if (bar) {
      open(bar);
      enter(0, bar.find(1));
    }
  }

  globals[settings.receiver] = (command: MenuCommand): void => {
    // Parsing ends before module scripts run, so the bar is in place for the page's first layout.
    if (document.readyState !== 'loading') run(command);
    else document.addEventListener('readystatechange', () => run(command), { once: true });
  };
}
