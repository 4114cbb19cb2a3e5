import { type ReactNode, useState } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { renderChildren } from '#app-renderer/widgets/render-children.tsx';

export function AccordionComponent({ node, renderChild }: ComponentRendererProps<'Accordion'>): ReactNode {
  const { items, multiple, defaultOpen } = node;
  const [open, setOpen] = useState(defaultOpen !== undefined && defaultOpen < items.length ? [defaultOpen] : []);
  const toggle = (index: number) => {
    const others = multiple ? open.filter(other => other !== index) : [];
    setOpen(open.includes(index) ? others : [...others, index]);
  };
  return (
    <div className="divide-y divide-border overflow-clip rounded-lg border border-border empty:hidden">
      {items.map(({ label, children }, index) => {
        const isOpen = open.includes(index);
        return (
          // biome-ignore lint/suspicious/noArrayIndexKey: the panels are fixed by the document
          <div key={index}>
            <button
              type="button"
              aria-expanded={isOpen}
              onClick={() => toggle(index)}
              className="flex w-full items-center justify-between gap-3 px-4 py-3 text-left font-medium text-foreground text-sm -outline-offset-2 hover:bg-muted/60"
            >
              <span className="min-w-0">{label}</span>
              <span
                aria-hidden="true"
                className={`shrink-0 pb-[0.5em] text-muted-foreground leading-none transition-transform ${isOpen ? 'rotate-180' : ''}`}
              >
                ⌄
              </span>
            </button>
            {isOpen && (
              <div className="flex flex-col gap-3 px-4 pt-1 pb-4">{renderChildren(children, renderChild)}</div>
            )}
          </div>
        );
      })}
    </div>
  );
}
