import { type ReactNode, useState } from 'react';
import { useTranslations } from 'use-intl';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { AppLink } from '#app-renderer/widgets/app-link.tsx';
import { renderChildren } from '#app-renderer/widgets/render-children.tsx';
import { IconGlyph } from '#platform/ui-kit/icons/icon-glyph.tsx';
import { PAGE_COLUMN } from '../page.tsx';
import { Brand, MenuButton, useVisibleLinks } from './nav-parts.tsx';

const CURRENT_LINK = 'kivo-sidenav-link--active bg-accent font-medium text-accent-foreground';
const OTHER_LINK = 'text-muted-foreground hover:bg-accent/60 hover:text-foreground';

export function SideNavComponent({
  node,
  dispatch,
  interpolate,
  renderChild,
}: ComponentRendererProps<'SideNav'>): ReactNode {
  const t = useTranslations('runtime.sideNav');
  const links = useVisibleLinks(node.links);
  const [open, setOpen] = useState(false);
  return (
    <div className="kivo-sidenav-shell flex shrink-0 grow flex-col @3xl:min-h-[70cqh] @3xl:flex-row">
      <div className="kivo-sidenav shrink-0 border-border border-b @3xl:w-[15rem] @3xl:border-r @3xl:border-b-0">
        <div className="@3xl:sticky @3xl:top-0 @3xl:max-h-[100cqh] @3xl:overflow-y-auto">
          <div className={`flex h-14 items-center gap-2 px-4 @3xl:px-6 ${node.brand || node.logo ? '' : '@3xl:h-3'}`}>
            <Brand node={node} interpolate={interpolate} className="text-[15px]" />
            {links.length > 0 && <MenuButton open={open} onToggle={() => setOpen(!open)} className="@3xl:hidden" />}
          </div>
          {links.length > 0 && (
            <nav
              aria-label={t('navigation')}
              className={`flex-col gap-0.5 px-3 pb-3 @3xl:flex ${open ? 'flex' : 'hidden'}`}
            >
              {links.map(({ key, to, icon, label, badge, current }) => (
                <AppLink
                  key={key}
                  to={to}
                  dispatch={dispatch}
                  onFollow={() => setOpen(false)}
                  aria-current={current ? 'page' : undefined}
                  className={`kivo-sidenav-link flex items-center gap-2.5 rounded-md px-3 py-2 text-sm -outline-offset-2 ${current ? CURRENT_LINK : OTHER_LINK}`}
                >
                  <IconGlyph name={icon} size={16} />
                  <span className="flex-1 truncate">{interpolate(label)}</span>
                  <SideNavBadge text={interpolate(badge)} />
                </AppLink>
              ))}
            </nav>
          )}
        </div>
      </div>
      <div className="kivo-sidenav-main min-w-0 flex-1">
        <div className={`${PAGE_COLUMN} max-w-6xl`}>{renderChildren(node.children, renderChild)}</div>
      </div>
    </div>
  );
}

function SideNavBadge({ text }: { readonly text: string }): ReactNode {
  if (!text) return null;
  return (
    <span className="kivo-sidenav-badge max-w-16 truncate rounded-full bg-foreground/10 px-1.5 py-px font-medium text-foreground text-xs tabular-nums">
      {text}
    </span>
  );
}
