/*
 * Draws a text link to a page or address, or nothing if the user can't view its target.
 */
import type { ReactNode } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { AppLink } from '#app-renderer/widgets/app-link.tsx';
import { useCanViewPage } from '#platform/runtime/react/runtime-hooks.ts';

const VARIANTS = { default: 'text-primary hover:opacity-80', muted: 'text-muted-foreground hover:text-foreground' };

export function LinkComponent({ node, dispatch, interpolate }: ComponentRendererProps<'Link'>): ReactNode {
  const { variant = 'default', external, label } = node;
  // Resolved before the check, so that permission is tested for the actual target and not for its
  // template. The same value then goes to the link.
  const to = interpolate(node.to);
  const canView = useCanViewPage();
  if (!canView(to)) return null;
  return (
    <AppLink
      alwaysHasHref
      to={to}
      dispatch={dispatch}
      external={external || undefined}
      className={`text-sm underline underline-offset-4 ${VARIANTS[variant]}`}
    >
      {interpolate(label)}
    </AppLink>
  );
}
