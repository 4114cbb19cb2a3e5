/*
 * Shows a searchable list of commands and rows in a dialog over the app. The outer component owns
 * the open flag and the search, computes the results on each render while open, and hands both to
 * the dialog, which reports changes, picks and closing through callbacks. The hotkey only toggles
 * the open flag, whereas closing also resets the search and dispatches `onClose`. A pick closes
 * the palette first and then dispatches the entry's actions in the entry's own context.
 */
import { type KeyboardEvent, type ReactNode, useEffect, useId, useLayoutEffect, useRef, useState } from 'react';
import { useTranslations } from 'use-intl';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { usePageScope } from '#app-renderer/context/page-scope.ts';
import { Overlay } from '#app-renderer/widgets/overlay.tsx';
import { clamp } from '#base/clamp.ts';
import { foldCase } from '#base/fold-case.ts';
import { evaluate } from '#platform/dsl/expression/evaluate.ts';
import { useRuntime, useScheduler } from '#platform/runtime/react/runtime-hooks.ts';
import { normalizeKeyCombo } from '#platform/runtime/scheduler/key-combo.ts';
import { failureOf } from '#platform/runtime/transport/failure.ts';
import { type PaletteEntry, paletteEntries, searchEntries } from './palette-entries.ts';

/** Kept while the hotkey hides the palette. */
interface Search {
  /**
   * The text as typed; it is trimmed and case-folded only for matching.
   */
  readonly text: string;
  /** The index of the active result. */
  readonly active: number;
}

const NO_SEARCH: Search = { text: '', active: 0 };
/**
 * Texts that differ only in outer spaces give the same query, so typing a space after `no` keeps
 * the results and the active index.
 */
const queryOf = (text: string): string => foldCase(text.trim());

export function CommandPaletteComponent(props: ComponentRendererProps<'CommandPalette'>): ReactNode {
  const { node, evalCtx, dispatch, interpolate } = props;
  const [open, setOpen] = useState(false);
  // Held here because the dialog unmounts whenever the palette is hidden, which would lose the
  // query.
  const [search, setSearch] = useState(NO_SEARCH);
  useHotkey(node.hotkey ?? 'Mod+K', setOpen);

  const requested = Boolean(node.open && evaluate(node.open, evalCtx));
  // Reacts only to a change of `requested`. Turning false does not close the palette, and one that
  // the user closed stays closed until the expression has been false and becomes true again.
  useEffect(() => {
    if (requested) setOpen(true);
  }, [requested]);

  if (!open) return null;
  // Serves Escape, the backdrop and picks. The hotkey bypasses it, so hiding that way keeps the
  // search and dispatches nothing.
  const close = () => {
    setOpen(false);
    setSearch(NO_SEARCH);
    if (node.onClose?.length) dispatch(node.onClose);
  };
  return (
    <Overlay>
      <PaletteDialog
        placeholder={node.placeholder && interpolate(node.placeholder)}
        results={searchEntries(paletteEntries(props), queryOf(search.text))}
        search={search}
        onSearch={setSearch}
        onPick={({ actions, ctx }) => {
          // This order puts the actions of `onClose` before those of the entry.
          close();
          dispatch(actions, ctx);
        }}
        onClose={close}
      />
    </Overlay>
  );
}

/**
 * The key stays registered while the palette is hidden, since it must also open it. What
 * `registerKey` returns becomes the effect's cleanup, so a changed hotkey replaces the old
 * registration.
 */
function useHotkey(hotkey: string, setOpen: (update: (open: boolean) => boolean) => void): void {
  const scheduler = useScheduler();
  const id = useId();
  useEffect(() => {
    try {
      return scheduler.registerKey({
        id: `command-palette:${id}`,
        event: 'keydown',
        keyCombo: normalizeKeyCombo(hotkey),
        // The updater form reads the current flag, so the key need not be registered again each
        // time the palette opens or closes.
        fire: () => setOpen(open => !open),
        allowRepeat: false,
        ignoreEditable: false,
        preventDefault: true,
      });
    } catch (error) {
      // An invalid combination costs only the hotkey: the component still renders, and `open` can
      // still show the palette.
      console.warn(`[CommandPalette] invalid hotkey "${hotkey}":`, failureOf(error).message);
      return undefined;
    }
  }, [scheduler, id, hotkey, setOpen]);
}

interface PaletteDialogProps {
  readonly placeholder: string | undefined;
  /**
   * In display order; the active index counts within this list.
   */
  readonly results: readonly PaletteEntry[];
  readonly search: Search;
  readonly onSearch: (search: Search) => void;
  readonly onPick: (entry: PaletteEntry) => void;
  readonly onClose: () => void;
}

function PaletteDialog({ placeholder, results, search, onSearch, onPick, onClose }: PaletteDialogProps): ReactNode {
  const t = useTranslations('runtime.commandPalette');
  const { mode } = useRuntime();
  const { locale } = usePageScope();
  const id = useId();
  const input = useRef<HTMLInputElement>(null);
  // The data may shrink while the palette is open.
  const active = clamp(search.active, 0, Math.max(0, results.length - 1));
  // Undefined when there are no results, in which case Enter does nothing.
  const activeEntry = results[active];
  // An index without an entry is ignored, so the arrows stop at both ends instead of wrapping. The
  // current index is ignored too, so moving the mouse within the active row updates no state.
  const activate = (index: number) => results[index] && index !== active && onSearch({ ...search, active: index });

  // The opener must be read before the input takes the focus. The cleanup hands the focus back
  // when the dialog unmounts, whether it was hidden or closed. A static preview leaves the page's
  // focus alone.
  useLayoutEffect(() => {
    if (mode === 'static-preview') return;
    const opener = document.activeElement as HTMLElement | null;
    input.current?.focus();
    return () => opener?.focus({ preventScroll: true });
  }, [mode]);
  // The focus stays in the input, so the browser would not scroll the active option into view by
  // itself.
  useEffect(() => {
    if (mode !== 'static-preview') document.getElementById(`${id}-${active}`)?.scrollIntoView({ block: 'nearest' });
  }, [mode, id, active]);

  const onKeyDown = (event: KeyboardEvent) => {
    const handle = {
      ArrowDown: () => activate(active + 1),
      ArrowUp: () => activate(active - 1),
      Enter: () => activeEntry && onPick(activeEntry),
      Escape: onClose,
      // The input is the dialog's only tab stop.
      Tab: () => input.current?.focus(),
    }[event.key];
    // Other keys go on to the input and keep bubbling, so typing works as usual.
    if (!handle) return;
    // Keeps the key from the app's key bindings, such as the Escape of a Modal underneath.
    event.stopPropagation();
    // During input method composition, Enter and the arrows belong to the composition and must
    // neither pick nor move. The check follows `stopPropagation`, so the app's bindings do not see
    // those keys either.
    if (event.nativeEvent.isComposing) return;
    // Without this, Tab would move the focus on and the arrows would move the text cursor.
    event.preventDefault();
    handle();
  };

  return (
    <div
      role="dialog"
      aria-modal="true"
      lang={locale}
      aria-label={t('placeholder')}
      // Keep the focus in the input.
      onMouseDown={event => event.target === input.current || event.preventDefault()}
      className="fixed inset-0 z-70 flex items-start justify-center px-4 pt-[12cqh]"
    >
      <div aria-hidden="true" onClick={onClose} className="kivo-backdrop-in absolute inset-0 bg-foreground/30" />
      <div className="kivo-palette relative w-full max-w-lg overflow-hidden rounded-xl border bg-background shadow-2xl">
        <input
          ref={input}
          type="text"
          role="combobox"
          autoComplete="off"
          aria-label={t('placeholder')}
          aria-expanded="true"
          aria-controls={id}
          aria-activedescendant={activeEntry && `${id}-${active}`}
          placeholder={placeholder ?? t('placeholder')}
          value={search.text}
          onChange={({ target: { value: text } }) =>
            onSearch({ text, active: queryOf(text) === queryOf(search.text) ? active : 0 })
          }
          onKeyDown={onKeyDown}
          className="h-[44px] w-full border-b bg-transparent px-4 text-sm outline-none placeholder:text-muted-foreground"
        />
        {results.length === 0 && (
          <p role="status" className="px-3 py-6 text-center text-[13px] text-muted-foreground">
            {t('noResults')}
          </p>
        )}
        <div
          id={id}
          role="listbox"
          aria-label={t('placeholder')}
          className="max-h-[50cqh] scroll-py-1.5 overflow-y-auto p-1.5 text-[13px] empty:hidden"
        >
          {results.map((entry, index) => (
            <button
              key={entry.key}
              id={`${id}-${index}`}
              type="button"
              role="option"
              tabIndex={-1}
              aria-selected={index === active}
              onMouseMove={() => activate(index)}
              onClick={() => onPick(entry)}
              className={`flex w-full items-center gap-2 rounded-md px-2.5 py-1.5 text-left ${index === active ? 'bg-primary text-primary-foreground' : ''}`}
            >
              <span className="min-w-0 flex-1 truncate">{entry.label}</span>
              {entry.hint && (
                <span className={`max-w-1/2 truncate text-xs ${index === active ? '' : 'text-muted-foreground'}`}>
                  {entry.hint}
                </span>
              )}
              {entry.shortcut && (
                <kbd className="shrink-0 rounded border border-current/30 px-1 font-mono text-[10px]">
                  {entry.shortcut}
                </kbd>
              )}
            </button>
          ))}
        </div>
      </div>
    </div>
  );
}
