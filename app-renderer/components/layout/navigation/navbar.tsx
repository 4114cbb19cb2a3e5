/*
 * Renders a navigation bar with the brand, the links open to the viewer and any children. In a
 * narrow container, the links and children fold into a menu that MenuButton toggles through the
 * `open` state, and following a link closes it again. PAGE_BLEED pairs a negative margin with
 * padding of the same size, so the background reaches the page's edges while the content stays
 * aligned with the rest.
 */
import { type ReactNode, useState } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { AppLink } from '#app-renderer/widgets/app-link.tsx';
import { renderChildren } from '#app-renderer/widgets/render-children.tsx';
import { Brand, MenuButton, useVisibleLinks } from './nav-parts.tsx';

/** As a page's direct child, the bar extends over the page's padding, so that no content scrolls past its sides. */
const PAGE_BLEED =
  '[--bleed:--spacing(4)] @2xl:[--bleed:--spacing(6)] [.kivo-page>&]:-mx-(--bleed) [.kivo-page>&]:px-(--bleed) [.kivo-page>&]:first-of-type:not-[div~*]:-mt-(--bleed)';

export function NavbarComponent({
  node,
  dispatch,
  interpolate,
  renderChild,
}: ComponentRendererProps<'Navbar'>): ReactNode {
  const { sticky = true, children } = node;
  const links = useVisibleLinks(node.links);
  const [open, setOpen] = useState(false);
  // Counts the links left after filtering. If the viewer may follow none and there are no
  // children, the bar shows the brand without a menu button.
  const hasMenu = links.length > 0 || children.length > 0;
  return (
    <nav
      className={`kivo-navbar flex flex-wrap items-center gap-x-6 border-border border-b bg-background @2xl:flex-nowrap ${PAGE_BLEED} ${sticky ? 'sticky top-0 z-30' : ''}`}
    >
      <Brand node={node} interpolate={interpolate} className="h-14 text-base @2xl:min-w-32" />
      {hasMenu && <MenuButton open={open} onToggle={() => setOpen(!open)} className="@2xl:hidden" />}
      {/* One element serves as the row and as the menu, so that the children are mounted only once. */}
      {hasMenu && (
        <div
          className={`w-full min-w-0 flex-col gap-x-5 pb-3 @2xl:flex @2xl:w-auto @2xl:flex-row @2xl:flex-wrap @2xl:items-center @2xl:justify-end @2xl:py-2 ${open ? 'flex' : 'hidden'}`}
        >
          {links.map(({ key, to, label, current }) => (
            <AppLink
              key={key}
              to={to}
              dispatch={dispatch}
              onFollow={() => setOpen(false)}
              aria-current={current ? 'page' : undefined}
              className={`max-w-full truncate py-2 font-medium text-sm @2xl:max-w-56 ${current ? 'text-foreground' : 'text-muted-foreground hover:text-foreground'}`}
            >
              {interpolate(label)}
            </AppLink>
          ))}
          <div className="flex flex-wrap items-center gap-2 *:max-w-full not-has-[>:not(:empty)]:hidden @max-2xl:pt-2">
            {renderChildren(children, renderChild)}
          </div>
        </div>
      )}
    </nav>
  );
}
