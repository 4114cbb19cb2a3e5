import type { ReactNode } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { AppLink } from '#app-renderer/widgets/app-link.tsx';
import { useVisibleLinks } from './nav-parts.tsx';

export function FooterComponent({ node, dispatch, interpolate }: ComponentRendererProps<'Footer'>): ReactNode {
  const { description, copyright } = node;
  const links = useVisibleLinks(node.links);
  return (
    <footer className="kivo-footer flex flex-col items-center gap-4 border-border border-t py-8 text-center text-muted-foreground text-sm *:max-w-full">
      {description && <p className="w-xl">{interpolate(description)}</p>}
      <div className="flex flex-wrap justify-center gap-x-6 gap-y-2 empty:hidden">
        {links.map(({ key, to, label }) => (
          <AppLink
            key={key}
            to={to}
            dispatch={dispatch}
            className="min-w-0 underline-offset-4 hover:text-foreground hover:underline"
          >
            {interpolate(label)}
          </AppLink>
        ))}
      </div>
      {copyright && <p className="text-xs">{interpolate(copyright)}</p>}
    </footer>
  );
}
