/*
 * Provides what the navigation components have in common: a hook that reduces links to those the
 * viewer may follow, a block with logo and name, and a menu button. The button keeps no state, so
 * its parent must hold `open` and change it in `onToggle`.
 */
import type { ReactNode } from 'react';
import { useTranslations } from 'use-intl';
import type { RendererTools } from '#app-renderer/context/component-props.ts';
import { useCurrentPage } from '#app-renderer/context/current-page.ts';
import { urlOrAsset, useAssetSrc } from '#app-renderer/values/media.ts';
import { useCanViewPage } from '#platform/runtime/react/runtime-hooks.ts';

/** The links that the viewer may follow, each with a React key and whether it leads to the current page. */
export function useVisibleLinks<Link extends { readonly to: string }>(links: readonly Link[] = []) {
  const canView = useCanViewPage();
  const currentPage = useCurrentPage();
  // The key is the index before filtering, so a link keeps its key when another appears or
  // disappears. If the second of three is hidden, the others have keys 0 and 2.
  return links.map((link, key) => ({ ...link, key, current: link.to === currentPage })).filter(({ to }) => canView(to));
}

interface BrandProps extends Pick<RendererTools, 'interpolate'> {
  readonly node: { readonly brand?: string | undefined; readonly logo?: string | undefined };
  readonly className: string;
}

export function Brand({ node: { brand, logo }, interpolate, className }: BrandProps): ReactNode {
  // Runs even without a logo, because hooks cannot be skipped. The image is left out when no
  // source results.
  const src = useAssetSrc(urlOrAsset(interpolate(logo)));
  return (
    <div className={`flex min-w-0 flex-1 items-center gap-2 ${className}`}>
      {src && <img src={src} alt="" className="size-[24px] shrink-0 rounded object-contain" />}
      {brand && <span className="truncate font-display font-semibold text-foreground">{interpolate(brand)}</span>}
    </div>
  );
}

interface MenuButtonProps {
  readonly open: boolean;
  readonly onToggle: () => void;
  readonly className: string;
}

/** Shows and hides the links in a narrow window. */
export function MenuButton({ open, onToggle, className }: MenuButtonProps): ReactNode {
  // The label is the same in both states, and `aria-expanded` tells them apart.
  const t = useTranslations('runtime.sideNav');
  return (
    <button
      type="button"
      aria-label={t('menu')}
      aria-expanded={open}
      onClick={onToggle}
      className={`-mr-2 flex size-9 shrink-0 items-center justify-center rounded-md text-foreground hover:bg-accent ${className}`}
    >
      <svg aria-hidden="true" viewBox="0 0 24 24" className="size-5 stroke-2 stroke-current" strokeLinecap="round">
        <path d={open ? 'M6 6l12 12M18 6L6 18' : 'M4 6h16M4 12h16M4 18h16'} />
      </svg>
    </button>
  );
}
