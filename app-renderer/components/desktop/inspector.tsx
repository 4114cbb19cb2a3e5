import { ChevronRight } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { useTranslations } from 'use-intl';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { asItem } from '#app-renderer/values/list-items.ts';
import { renderChildren } from '#app-renderer/widgets/render-children.tsx';
import { evaluate } from '#platform/dsl/expression/evaluate.ts';

export function InspectorComponent(props: ComponentRendererProps<'Inspector'>): ReactNode {
  const { node, evalCtx, interpolate, renderChild } = props;
  const { title, target, sections } = node;
  const t = useTranslations('runtime.inspector');
  // Held here, not in each section, so that it survives while nothing is selected.
  const [collapsed, setCollapsed] = useState<Readonly<Record<number, boolean>>>({});
  const item = target ? evaluate(target, evalCtx) : undefined;
  const isEmpty = Boolean(target) && (item === undefined || item === null || item === '');
  const childCtx = target ? { ...evalCtx, this: asItem(item) } : evalCtx;

  return (
    <div data-kivo-inspector="" className="flex flex-col text-[13px]">
      {title && (
        <h2 className="kivo-inspector-title flex h-8 shrink-0 items-center border-b px-3 font-semibold text-muted-foreground text-xs uppercase tracking-wide">
          <span className="truncate">{interpolate(title)}</span>
        </h2>
      )}
      {isEmpty ? (
        <p className="px-3 py-8 text-center text-muted-foreground text-xs">{node.emptyText ?? t('empty')}</p>
      ) : (
        <div className="min-h-0 flex-1 overflow-y-auto">
          {sections.map(({ label, collapsible = true, children }, index) => {
            const expanded = !collapsed[index];
            return (
              // biome-ignore lint/suspicious/noArrayIndexKey: sections are identified by index
              <section key={index} className="kivo-inspector-section border-b last:border-b-0">
                <button
                  type="button"
                  disabled={!collapsible}
                  aria-expanded={expanded}
                  onClick={() => setCollapsed({ ...collapsed, [index]: expanded })}
                  className="kivo-inspector-head flex w-full items-center gap-1 px-3 py-2 text-left font-semibold text-xs -outline-offset-2 enabled:hover:bg-foreground/5"
                >
                  {collapsible && (
                    <ChevronRight size={12} aria-hidden="true" className={`shrink-0 ${expanded ? 'rotate-90' : ''}`} />
                  )}
                  <span className="truncate">{label}</span>
                </button>
                {expanded && (
                  <div className="kivo-inspector-body flex flex-col gap-3 px-3 pt-1 pb-3">
                    {renderChildren(children, child => renderChild(child, childCtx))}
                  </div>
                )}
              </section>
            );
          })}
        </div>
      )}
    </div>
  );
}
