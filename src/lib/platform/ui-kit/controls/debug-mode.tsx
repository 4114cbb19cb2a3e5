// The administrators' debug mode. It is kept in `localStorage`, so it applies to all windows of the host.
import { type ReactNode, useSyncExternalStore } from 'react';
import { useTranslations } from 'use-intl';
import { IconGlyph } from '../icons/icon-glyph.tsx';
import { mergeClassNames } from '../merge-class-names.ts';
import type { ShellMenuItem } from './shell-dropdown-menu.tsx';

const KEY = 'kivo.rarezaz.debugMode';
const CHANGE = 'kivo:debug-mode';

export function readDebugMode(): boolean {
  try {
    return localStorage.getItem(KEY) === '1';
  } catch {
    // Unreadable storage counts as off.
    return false;
  }
}

export function setDebugMode(isOn: boolean): void {
  try {
    if (isOn) localStorage.setItem(KEY, '1');
    else localStorage.removeItem(KEY);
  } catch {
    // Storage is unavailable: debug mode stays off.
  }
  window.dispatchEvent(new Event(CHANGE));
}

export const useDebugMode = (): boolean => useSyncExternalStore(subscribe, readDebugMode);

function subscribe(onChange: () => void): () => void {
  for (const event of [CHANGE, 'storage']) window.addEventListener(event, onChange);
  return () => {
    for (const event of [CHANGE, 'storage']) window.removeEventListener(event, onChange);
  };
}

/** The menu item that toggles debug mode. Empty for anyone but an administrator. */
export function debugModeMenuItems(isAdmin: boolean, isOn: boolean): readonly ShellMenuItem[] {
  if (!isAdmin) return [];
  return [
    {
      icon: <IconGlyph name="terminal" size={14} className={isOn ? 'text-shell-fg' : ''} />,
      label: <DebugModeLabel isOn={isOn} />,
      onSelect: () => setDebugMode(!isOn),
    },
  ];
}

function DebugModeLabel({ isOn }: { readonly isOn: boolean }): ReactNode {
  const t = useTranslations('builder.preview');
  return (
    <span title={t('debugHint')} className="flex items-center justify-between gap-2">
      {t('debugMode')}
      <span
        className={mergeClassNames('font-semibold text-[11px] uppercase', isOn ? 'text-shell-fg' : 'text-shell-muted')}
      >
        {isOn ? t('debugOn') : t('debugOff')}
      </span>
    </span>
  );
}
