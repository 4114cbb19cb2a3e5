import { type ReactNode, useEffectEvent, useLayoutEffect, useRef } from 'react';
import { createPortal } from 'react-dom';
import { moveByKey } from '#platform/ui-kit/move-by-key.ts';
import type { PopupMenuEntry } from '#rarezaz/shared/integration-model.ts';

export interface MenuOrigin {
  /** Viewport coordinates. */
  readonly x: number;
  readonly y: number;
  /** The element that the menu was opened on. */
  readonly container: HTMLElement;
}

interface InPageMenuProps {
  readonly origin: MenuOrigin;
  readonly entries: readonly PopupMenuEntry[];
  readonly onPick: (index: number) => void;
  readonly onClose: () => void;
}

/** A context menu at the end of the body, where no container clips it. */
export function InPageMenu({ origin, entries, onPick, onClose }: InPageMenuProps): ReactNode {
  const ref = useRef<HTMLDivElement>(null);
  const close = useEffectEvent(onClose);

  useLayoutEffect(() => {
    const menu = ref.current as HTMLDivElement;
    copyTheme(origin.container, menu);
    place(menu, origin);
    const opener = document.activeElement as HTMLElement | null;
    menu.focus({ preventScroll: true });

    const subscription = new AbortController();
    const capture = { capture: true, signal: subscription.signal };
    const closeIfOutside = ({ target }: Event) => (target instanceof Node && menu.contains(target)) || close();
    window.addEventListener('mousedown', closeIfOutside, capture);
    window.addEventListener('scroll', closeIfOutside, capture);
    window.addEventListener('blur', () => close(), { signal: subscription.signal });
    window.addEventListener(
      'keydown',
      event => {
        if (event.key !== 'Escape' && event.key !== 'Tab') return;
        // A Modal under the menu must stay open.
        event.stopPropagation();
        event.preventDefault();
        close();
      },
      capture,
    );
    return () => {
      subscription.abort();
      if (menu.contains(document.activeElement)) opener?.focus({ preventScroll: true });
    };
  }, [origin]);

  return createPortal(
    <div
      ref={ref}
      role="menu"
      tabIndex={-1}
      onKeyDown={moveByKey}
      // React bubbles a portal's events to the components around it, such as a clickable row.
      onClick={event => event.stopPropagation()}
      onContextMenu={event => event.preventDefault()}
      className="kivo-backdrop-in fixed z-60 max-h-[calc(100%-16px)] w-max min-w-[180px] max-w-[calc(100%-16px)] overflow-y-auto rounded-md border bg-background p-1 text-[13px] text-foreground shadow-lg outline-none"
    >
      {entries.map((entry, index) =>
        'separator' in entry ? (
          // biome-ignore lint/suspicious/noArrayIndexKey: entries are identified by index
          <hr key={index} className="my-1" />
        ) : (
          <button
            // biome-ignore lint/suspicious/noArrayIndexKey: entries are identified by index
            key={index}
            type="button"
            role="menuitem"
            tabIndex={-1}
            disabled={entry.enabled === false}
            onClick={() => {
              onClose();
              onPick(index);
            }}
            className={`block w-full truncate rounded-sm px-2 py-1 text-left outline-none focus:bg-foreground/10 enabled:hover:bg-foreground/10 disabled:opacity-50 ${entry.danger ? 'text-destructive' : ''}`}
          >
            {entry.label}
          </button>
        ),
      )}
    </div>,
    document.body,
  );
}

const THEME_PROPERTIES = ['--background', '--foreground', '--border', '--destructive', '--radius', 'font-family'];

/** The body lies outside the app's theme scope. */
function copyTheme(from: HTMLElement, to: HTMLElement): void {
  const theme = getComputedStyle(from);
  for (const name of THEME_PROPERTIES) to.style.setProperty(name, theme.getPropertyValue(name));
}

const EDGE_MARGIN_PX = 8;

/** Measured from the menu's own origin: under a menu bar, fixed elements are positioned against the body. */
function place(menu: HTMLElement, { x, y }: MenuOrigin): void {
  Object.assign(menu.style, { left: '0', top: '0' });
  const { left, top, width, height } = menu.getBoundingClientRect();
  const inside = (at: number, size: number, limit: number) => (at + size > limit ? limit - size - EDGE_MARGIN_PX : at);
  menu.style.left = `${inside(x, width, window.innerWidth) - left}px`;
  menu.style.top = `${inside(y, height, window.innerHeight) - top}px`;
}
