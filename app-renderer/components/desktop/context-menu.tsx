/*
 * Opens a menu on a right click anywhere in the element around the component. A hidden marker
 * finds that element, and a native listener on it hands the event to the host's popup menu or,
 * failing that, places an in-page menu at the pointer. Both ways end in an item index, which `run`
 * turns into a dispatch.
 */
import { type ReactNode, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { useRarezazTarget } from '#app-renderer/host/rarezaz-target.ts';
import type { EvalContext } from '#platform/dsl/expression/context.ts';
import { evaluate } from '#platform/dsl/expression/evaluate.ts';
import { useRuntime } from '#platform/runtime/react/runtime-hooks.ts';
import type { PopupMenuEntry } from '#rarezaz/shared/integration-model.ts';
import { InPageMenu, type MenuOrigin } from './in-page-menu.tsx';

type ContextMenuProps = ComponentRendererProps<'ContextMenu'>;
type Items = ContextMenuProps['node']['items'];

/** Attaches a menu to the element that contains it: the host's menu where there is one, else one in the page. */
export function ContextMenuComponent({ node: { items }, evalCtx, dispatch, interpolate }: ContextMenuProps): ReactNode {
  const { mode } = useRuntime();
  const target = useRarezazTarget();
  const marker = useRef<HTMLSpanElement>(null);
  const [origin, setOrigin] = useState<MenuOrigin>();

  // Built anew for each opening, and on each render while the in-page menu is open, so labels and
  // disabled states follow the current context.
  const entries = () => toHostMenuItems(items, evalCtx, interpolate);
  const run = (index: number | null) => {
    const item = pickedContextMenuItem(items, index);
    if (item) dispatch(item.actions);
  };
  // An effect event sees the latest props, so the listener can stay attached while items and
  // context change.
  const open = useEffectEvent((event: MouseEvent, container: HTMLElement) => {
    event.preventDefault();
    // The innermost menu wins.
    event.stopPropagation();
    if (target?.popupMenu) void target.popupMenu(entries()).then(run);
    else setOrigin({ x: event.clientX, y: event.clientY, container });
  });

  useLayoutEffect(() => {
    const container = marker.current?.parentElement;
    // In a static preview no listener is attached, so the menu cannot open.
    if (!container || mode === 'static-preview') return;
    const listener = (event: MouseEvent) => open(event, container);
    container.addEventListener('contextmenu', listener);
    return () => container.removeEventListener('contextmenu', listener);
  }, [mode]);

  return (
    <>
      <span ref={marker} hidden data-kivo-context-menu="" />
      {origin && <InPageMenu origin={origin} entries={entries()} onPick={run} onClose={() => setOrigin(undefined)} />}
    </>
  );
}

/** One entry for each item, separators included, so that an entry's index is its item's. */
function toHostMenuItems(
  items: Items,
  evalCtx: EvalContext,
  interpolate: ContextMenuProps['interpolate'],
): PopupMenuEntry[] {
  return items.map(({ kind, label, disabled, danger }) =>
    kind === 'separator'
      ? { separator: true }
      : { label: interpolate(label), enabled: !(disabled && evaluate(disabled, evalCtx)), danger },
  );
}

/**
 * Returns nothing for a null index, an index without an item, a separator or an item without
 * actions. With an item, a separator and an item, index 2 gives the second item and index 1 gives
 * nothing.
 */
function pickedContextMenuItem(items: Items, index: number | null): Items[number] | undefined {
  const item = index === null ? undefined : items[index];
  return item?.kind !== 'separator' && item?.actions?.length ? item : undefined;
}
