import type { ShellWindow } from './desktop-shell.ts';

export function bringToFront(window: ShellWindow): void {
  if (window.isMinimized) window.restore();
  window.show();
  window.focus();
}
