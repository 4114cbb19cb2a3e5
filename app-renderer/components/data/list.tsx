import type { CSSProperties, ReactNode } from 'react';
import { useTranslations } from 'use-intl';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { readList } from '#app-renderer/values/data-source.ts';
import { listItems } from '#app-renderer/values/list-items.ts';
import { renderChildren } from '#app-renderer/widgets/render-children.tsx';
import { clamp } from '#base/clamp.ts';
import { gridColumnsStyle } from '../layout/grid.tsx';

type ListNode = ComponentRendererProps<'List'>['node'];

export function ListComponent({ node, evalCtx, renderChild }: ComponentRendererProps<'List'>): ReactNode {
  const t = useTranslations('runtime');
  const items = listItems(readList(node.source, evalCtx), node.itemKey);
  if (items.length === 0) {
    return (
      <p className="appear-late rounded-lg border border-border px-4 py-6 text-center text-muted-foreground text-sm">
        {node.emptyText ?? t('noItems')}
      </p>
    );
  }
  const { list, style, item, fillsItem } = layoutOf(node);
  const block = { className: fillsItem && node.children.length === 1 ? 'grow' : '' };
  return (
    <ul className={list} style={style}>
      {items.map(({ key, value }) => {
        const itemCtx = { ...evalCtx, this: value };
        return (
          <li key={key} className={`kivo-list-item not-has-[>:not(:empty)]:hidden ${item}`}>
            {renderChildren(
              node.children,
              child => renderChild(child, itemCtx),
              () => block,
            )}
          </li>
        );
      })}
    </ul>
  );
}

interface ListLayout {
  readonly list: string;
  readonly item: string;
  readonly style?: CSSProperties;
  /** Whether a single child stretches to the height of its row. */
  readonly fillsItem?: boolean;
}

/** In units of `--spacing`. */
const GAPS = { sm: 1.5, md: 3, lg: 5 };
const GAP_CLASSES = { sm: 'gap-1.5', md: 'gap-3', lg: 'gap-5' };
const MASONRY_MARGINS = { sm: 'mb-1.5', md: 'mb-3', lg: 'mb-5' };

const MASONRY_COLUMNS: Readonly<Record<number, string>> = {
  2: '',
  3: '@2xl:columns-3',
  4: '@2xl:columns-3 @4xl:columns-4',
  5: '@2xl:columns-3 @4xl:columns-4 @6xl:columns-5',
  6: '@2xl:columns-3 @4xl:columns-4 @6xl:columns-6',
};

function layoutOf({ layout, columns = 0, gap = 'md' }: ListNode): ListLayout {
  const gapClass = GAP_CLASSES[gap];
  if (layout === 'rail') {
    const visible = columns || 3;
    return {
      // The padding keeps `overflow` from clipping the items' shadows.
      list: 'kivo-list-rail -m-1 flex snap-x scroll-px-1 gap-(--rail-gap) overflow-x-auto p-1 [scrollbar-width:thin]',
      style: {
        '--rail-gap': `calc(var(--spacing) * ${GAPS[gap]})`,
        // A quarter of the next item shows that there is more.
        '--rail-item': `calc((100% - ${visible} * var(--rail-gap)) / ${visible + 0.25})`,
      } as CSSProperties,
      item: 'flex w-3/4 shrink-0 snap-start flex-col @md:w-[45%] @2xl:w-(--rail-item)',
      fillsItem: true,
    };
  }
  if (layout === 'masonry') {
    const count = clamp(columns || 3, 2, 6);
    return {
      list: `kivo-list-masonry columns-1 @md:columns-2 ${MASONRY_COLUMNS[count]} ${gapClass}`,
      item: `break-inside-avoid ${MASONRY_MARGINS[gap]}`,
    };
  }
  if (columns > 1) {
    const { className, style } = gridColumnsStyle(columns);
    return { list: `${className} ${gapClass}`, style, item: 'flex min-w-0 flex-col', fillsItem: true };
  }
  return { list: `flex flex-col ${gapClass}`, item: '' };
}
