import type { ReactNode } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { useStableList } from '#app-renderer/values/data-source.ts';
import { lazyModule, useLazyModule } from '#app-renderer/widgets/lazy-module.ts';

const tableModule = lazyModule('Table', () => import('./data-table.tsx'));

/** Evaluates the source above the table's own state, so that sorting, paging and selecting don't evaluate it again. */
export function TableComponent(props: ComponentRendererProps<'Table'>): ReactNode {
  const rows = useStableList(props.node.source, props.evalCtx);
  const module = useLazyModule(tableModule);
  return module && <module.DataTable {...props} rows={rows} />;
}
