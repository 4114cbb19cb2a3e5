import type { ComponentProps, KeyboardEvent, MouseEvent, ReactNode } from 'react';
import { flushSync } from 'react-dom';
import { scrollToAnchor } from '#platform/runtime/actions/navigator.ts';
import type { ActionDispatch } from '../context/component-props.ts';
import { isExternalHref } from '../values/links.ts';

interface AppLinkProps extends Omit<ComponentProps<'a'>, 'href' | 'onClick'> {
  /** A page key, "#" and an anchor, an asset reference, or an external URL. */
  readonly to: string;
  readonly dispatch: ActionDispatch;
  /** Whether the link opens a new window. By default, external URLs do. */
  readonly external?: boolean | undefined;
  /** Whether a link within the app has an `href` too. Chromium shows every `href` in a bubble on hover and focus. */
  readonly alwaysHasHref?: boolean | undefined;
  readonly onFollow?: (() => void) | undefined;
}

/** What an anchor loses with its `href`. */
const LINK_WITHOUT_HREF = {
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
  alwaysHasHref = false,
  onFollow,
  className = '',
  ...attributes
}: AppLinkProps): ReactNode {
  const safe = !isScriptUrl(to);
  const opensWindow = external && safe;
  const follow = (event: MouseEvent) => {
    // Closes a menu, which moves the anchor.
    if (onFollow) flushSync(onFollow);
    if (opensWindow) return;
    event.preventDefault();
    // Not by an action: none runs in a read-only view.
    if (!scrollToAnchor(to)) dispatch([{ type: 'navigate', to }]);
  };
  const href = opensWindow || alwaysHasHref ? (safe && to) || '#' : undefined;
  return (
    <a
      {...attributes}
      className={`cursor-pointer ${className}`}
      {...(opensWindow && { target: '_blank', rel: 'noopener noreferrer' })}
      {...(!href && LINK_WITHOUT_HREF)}
      href={href}
      onClick={follow}
    />
  );
}

/** Parsed, not matched: browsers ignore case, tabs and leading control characters in a scheme. */
const isScriptUrl = (address: string): boolean => ['javascript:', 'data:'].includes(URL.parse(address)?.protocol ?? '');
