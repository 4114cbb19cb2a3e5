import { type ReactNode, useId, useState } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { renderChildren } from '#app-renderer/widgets/render-children.tsx';
import { moveChoice } from '#platform/ui-kit/move-choice.ts';

const TAB = 'kivo-tab shrink-0 whitespace-nowrap border-b-2 px-3 py-2 font-medium text-sm -outline-offset-2';

export function TabsComponent({ node, renderChild }: ComponentRendererProps<'Tabs'>): ReactNode {
  const { tabs } = node;
  const [selected, select] = useState(0);
  const id = useId();
  const open = tabs[selected];
  if (!open) return null;
  return (
    <div>
      <div className="kivo-tabs mb-4 border-border border-b">
        <div role="tablist" onKeyDown={moveChoice} className="-mb-px flex gap-2 overflow-x-auto">
          {tabs.map(({ label }, index) => {
            const active = index === selected;
            const stateClass = active
              ? 'kivo-tab--active border-primary text-foreground'
              : 'border-transparent text-muted-foreground hover:text-foreground';
            return (
              <button
                // biome-ignore lint/suspicious/noArrayIndexKey: tabs are identified by index
                key={index}
                type="button"
                role="tab"
                id={`${id}-tab-${index}`}
                aria-selected={active}
                aria-controls={active ? `${id}-panel` : undefined}
                tabIndex={active ? 0 : -1}
                onClick={() => select(index)}
                className={`${TAB} ${stateClass}`}
              >
                {label}
              </button>
            );
          })}
        </div>
      </div>
      {/* Keyed by tab, so the children's component state resets on a switch. */}
      <div
        key={selected}
        role="tabpanel"
        id={`${id}-panel`}
        aria-labelledby={`${id}-tab-${selected}`}
        className="flex flex-col gap-4"
      >
        {renderChildren(open.children, renderChild)}
      </div>
    </div>
  );
}
