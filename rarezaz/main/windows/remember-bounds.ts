import type { Bounds, ShellWindow } from '#rarezaz/shell/desktop-shell.ts';
import { inBackground } from '../background.ts';

/** Dragging fires many events, so saving is debounced. */
const DEBOUNCE_MS = 400;

/** Calls `save` after the window was moved or resized. */
export function rememberBounds(window: ShellWindow, save: (bounds: Bounds) => void): void {
  const saveNow = () => {
    if (!window.isDestroyed && !window.isMinimized && !window.isFullScreen) save(window.bounds);
  };
  let timer: NodeJS.Timeout | undefined;
  const restart = () => {
    clearTimeout(timer);
    timer = setTimeout(() => inBackground('windows', Promise.try(saveNow)), DEBOUNCE_MS);
  };
  window.on('move', restart);
  window.on('resize', restart);
}
