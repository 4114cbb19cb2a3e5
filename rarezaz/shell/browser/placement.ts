import type { Bounds, WindowOptions } from '../desktop-shell.ts';

/** The size and position that a new window asks for. Without a position, the window manager places it. */
export interface Placement {
  readonly width: number;
  readonly height: number;
  readonly left?: number;
  readonly top?: number;
}

/** Keeps the title bar of the window below visible. */
const CASCADE_OFFSET = 28;

type Requested = Pick<WindowOptions, 'x' | 'y' | 'width' | 'height' | 'centered'>;

/**
 * Decides where a window opens, because Chromium would reuse the place of whichever window closed last: where it asks
 * to, if that is on a screen, else below the newest window, else in the middle of the screen.
 */
export function placeWindow(
  { x, y, width, height, centered }: Requested,
  newest: Bounds | undefined,
  screens: readonly Bounds[],
): Placement {
  const size = { width, height };
  const isOnScreen = (x: number, y: number) => screens.some(screen => overlap(screen, { x, y, ...size }));
  if (x !== undefined && y !== undefined && (screens.length === 0 || isOnScreen(x, y)))
    return { ...size, left: x, top: y };

  if (newest && !centered) {
    const [left, top] = [newest.x + CASCADE_OFFSET, newest.y + CASCADE_OFFSET];
    const fits = (screen: Bounds) =>
      left + width <= screen.x + screen.width && top + height <= screen.y + screen.height;
    if (screens.some(fits)) return { ...size, left, top };
  }

  const screen = screens.find(each => newest && overlap(each, newest)) ?? screens[0];
  if (!screen) return size;
  const inMiddle = (room: number) => Math.max(0, Math.round(room / 2));
  return {
    ...size,
    left: screen.x + inMiddle(screen.width - width),
    top: screen.y + inMiddle(screen.height - height),
  };
}

const overlap = (a: Bounds, b: Bounds): boolean =>
  a.x < b.x + b.width && b.x < a.x + a.width && a.y < b.y + b.height && b.y < a.y + a.height;
