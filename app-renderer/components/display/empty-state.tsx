import type { ReactNode } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { renderChildren } from '#app-renderer/widgets/render-children.tsx';

export function EmptyStateComponent(props: ComponentRendererProps<'EmptyState'>): ReactNode {
  const { node, interpolate, renderChild } = props;
  const { icon, title, description, children } = node;
  return (
    <div className="kivo-empty flex flex-col items-center gap-1 rounded-lg border border-border border-dashed px-6 py-10 text-center *:max-w-full">
      {icon && (
        <span aria-hidden="true" className="mb-2 text-4xl">
          {icon}
        </span>
      )}
      <h3 className="font-semibold text-base text-foreground">{interpolate(title)}</h3>
      {description && <p className="w-sm text-muted-foreground text-sm">{interpolate(description)}</p>}
      <div className="mt-3 flex flex-wrap justify-center gap-2 *:max-w-full not-has-[>:not(:empty)]:hidden">
        {renderChildren(children, renderChild)}
      </div>
    </div>
  );
}
