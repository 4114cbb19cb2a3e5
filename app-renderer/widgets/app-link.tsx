import type { ComponentProps, MouseEvent, ReactNode } from 'react';
import type { ActionDispatch } from '../context/component-props.ts';
import { isExternalHref, scrollToAnchor } from '../values/links.ts';

interface AppLinkProps extends Omit<ComponentProps<'a'>, 'href' | 'onClick'> {
  /** A page key, "#" and an anchor, an asset reference, or an outside address. */
  readonly to: string;
  readonly dispatch: ActionDispatch;
  /** Whether the link opens a new window. By default, outside addresses do. */
  readonly external?: boolean | undefined;
  readonly scrollsToAnchors?: boolean | undefined;
  readonly onFollow?: (() => void) | undefined;
}

/** A link of an app. It never navigates the document: its URL fragment is the host's route. */
export function AppLink(props: AppLinkProps): ReactNode {
  const { to, dispatch, external = isExternalHref(to), scrollsToAnchors = true, onFollow, ...attributes } = props;
  const safe = !carriesScript(to);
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
      {...(opensWindow && { target: '_blank', rel: 'noopener noreferrer' })}
      href={(safe && to) || '#'}
      onClick={follow}
    />
  );
}

/** Parsed, not matched: browsers ignore case, tabs and leading control characters in a scheme. */
const carriesScript = (address: string): boolean =>
  ['javascript:', 'data:'].includes(URL.parse(address)?.protocol ?? '');
