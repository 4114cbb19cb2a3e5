import type { ComponentProps, KeyboardEvent, MouseEvent, ReactNode } from 'react';
import type { ActionDispatch } from '../context/component-props.ts';
import { isExternalHref, scrollToAnchor } from '../values/links.ts';

interface AppLinkProps extends Omit<ComponentProps<'a'>, 'href' | 'onClick'> {
  /** A page key, "#" and an anchor, an asset reference, or an external URL. */
  readonly to: string;
  readonly dispatch: ActionDispatch;
  /** Whether the link opens a new window. By default, external URLs do. */
  readonly external?: boolean | undefined;
  readonly scrollsToAnchors?: boolean | undefined;
  readonly onFollow?: (() => void) | undefined;
}

/**
 * Makes an anchor without `href` a link. Links within the app have none, because on hover and focus Chromium would show
 * it in a bubble, resolved against the host's internal origin.
 */
export const LINK_WITHOUT_HREF = {
  role: 'link',
  tabIndex: 0,
  onKeyDown(event: KeyboardEvent<HTMLAnchorElement>) {
    if (event.key === 'Enter') event.currentTarget.click();
  },
};

/** A link of an app. It never navigates the document: its URL fragment is the host's route. */
export function AppLink({
  to,
  dispatch,
  external = isExternalHref(to),
  scrollsToAnchors = true,
  onFollow,
  className = '',
  ...attributes
}: AppLinkProps): ReactNode {
  const safe = !isScriptUrl(to);
  const opensWindow = external && safe;
  const follow = (event: MouseEvent) => {
    onFollow?.();
    if (opensWindow) return;
    event.preventDefault();
    const scrolled = scrollsToAnchors && to.startsWith('#') && scrollToAnchor(to);
    if (!scrolled) dispatch([{ type: 'navigate', to }]);
  };
  return (
    <a
      {...attributes}
      className={`cursor-pointer ${className}`}
      {...(opensWindow ? { target: '_blank', rel: 'noopener noreferrer' } : LINK_WITHOUT_HREF)}
      href={opensWindow ? to : undefined}
      onClick={follow}
    />
  );
}

/** Parsed, not matched: browsers ignore case, tabs and leading control characters in a scheme. */
const isScriptUrl = (address: string): boolean => ['javascript:', 'data:'].includes(URL.parse(address)?.protocol ?? '');
