import { type ReactNode, useMemo } from 'react';
import { useTranslations } from 'use-intl';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { useBinding } from '#app-renderer/context/use-binding.ts';
import { readList } from '#app-renderer/values/data-source.ts';
import { listItems } from '#app-renderer/values/list-items.ts';
import { BatchedItems } from '#app-renderer/widgets/batched-items.tsx';
import { NoDataText } from '#app-renderer/widgets/no-data-text.tsx';
import { toDisplayText } from '#platform/dsl/expression/values.ts';
import { useRovingFocus } from '#platform/ui-kit/hooks/use-roving-focus.ts';
import { IconGlyph } from '#platform/ui-kit/icons/icon-glyph.tsx';
import { rowOfItem, rowOfRecord, type SourceListItem, type SourceRow } from './source-rows.ts';

export function SourceListComponent(props: ComponentRendererProps<'SourceList'>): ReactNode {
  const { node, evalCtx, dispatch, interpolate } = props;
  const t = useTranslations('runtime');
  const binding = useBinding(props);
  const roving = useRovingFocus<HTMLDivElement>('[aria-selected=true]');
  const source = node.items?.length ? undefined : readList(node.source, evalCtx);
  const sourceRows = useMemo(
    () => source && withRows(source, node.valueField, record => rowOfRecord(record, node)),
    [source, node],
  );
  const rows =
    sourceRows ?? withRows(node.items ?? [], 'value', item => rowOfItem(item as SourceListItem, interpolate));
  if (rows.length === 0) {
    return (
      <NoDataText
        source={node.source ?? ''}
        evalCtx={evalCtx}
        className="px-2 py-4 text-center text-muted-foreground text-xs"
      >
        {node.emptyText ?? t('noItems')}
      </NoDataText>
    );
  }

  const selected = binding.value === undefined || binding.value === null ? undefined : toDisplayText(binding.value);
  const select = ({ raw, label, value }: KeyedRow) => {
    if (value !== selected && roving.ref.current) scrollContentToTop(roving.ref.current);
    binding.write(value);
    if (node.onSelect) dispatch(node.onSelect, { ...evalCtx, this: { ...raw, label, value } }, { origin: 'field' });
  };

  return (
    <div role="listbox" aria-label={node.bindTo} {...roving} className="flex select-none flex-col text-[13px]">
      <BatchedItems items={rows} spacer="div" pinnedKey={rows.find(({ value }) => value === selected)?.key}>
        {(row, index, position) => (
          <div key={row.key} role="presentation">
            {row.group && row.group !== rows[index - 1]?.group && (
              <div
                className={`kivo-source-group truncate px-2 pb-1 font-semibold text-[11px] text-muted-foreground uppercase tracking-wide ${index === 0 ? 'pt-1' : 'pt-3'}`}
              >
                {row.group}
              </div>
            )}
            <button
              type="button"
              role="option"
              aria-selected={row.value === selected}
              {...position}
              tabIndex={-1}
              onClick={() => select(row)}
              className={`kivo-source-row flex h-[26px] w-full items-center gap-2 rounded-md px-2 text-left -outline-offset-2 ${row.value === selected ? 'kivo-source-row--active bg-primary/15 font-medium' : 'hover:bg-foreground/5'}`}
            >
              <IconGlyph
                name={row.icon}
                size={15}
                className={row.value === selected ? 'text-primary' : 'text-muted-foreground'}
              />
              <span className="min-w-0 flex-1 truncate">{row.label}</span>
              {row.count && (
                <span className="kivo-source-count shrink-0 rounded-full bg-foreground/5 px-1.5 text-[11px] text-muted-foreground tabular-nums">
                  {row.count}
                </span>
              )}
            </button>
          </div>
        )}
      </BatchedItems>
    </div>
  );
}

/** Another entry opens at its top, not where the last one was left. A chat log stays at its newest message. */
function scrollContentToTop(list: HTMLElement): void {
  const shell = list.closest('[data-kivo-window-shell]');
  for (const element of shell?.querySelectorAll(':not([role=log])') ?? []) {
    // Equal only outside the list, which may have thousands of rows.
    if (list.compareDocumentPosition(element) === Node.DOCUMENT_POSITION_FOLLOWING) element.scrollTop = 0;
  }
}

interface KeyedRow extends SourceRow {
  readonly key: string | number;
  /** The static item or the source's row. */
  readonly raw: object;
}

function withRows(
  entries: readonly unknown[],
  keyField: string | undefined,
  rowOf: (raw: Record<string, unknown>) => SourceRow,
): readonly KeyedRow[] {
  return listItems(entries, keyField).map(({ key, value: raw }) => ({ key, raw, ...rowOf(raw) }));
}
