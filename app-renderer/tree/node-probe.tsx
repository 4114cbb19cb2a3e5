import { type ReactNode, useLayoutEffect, useRef } from 'react';

/** Tags its next sibling with a node's id and type, for tools that inspect the Builder's preview. */
export function NodeProbe({ id, type }: { readonly id: string; readonly type: string }): ReactNode {
  const marker = useRef<HTMLSpanElement>(null);
  useLayoutEffect(() => {
    const probe = marker.current as HTMLElement;
    const tag = () => {
      const element = probe.nextElementSibling;
      if (!element || element.hasAttribute('data-kivo-probe')) return;
      element.setAttribute('data-kivo-node-id', id);
      element.setAttribute('data-kivo-node-type', type);
    };
    tag();
    // A renderer may replace its element without its node re-rendering, as a Table does once its library has loaded.
    const siblings = new MutationObserver(tag);
    siblings.observe(probe.parentNode as Node, { childList: true });
    return () => siblings.disconnect();
  }, [id, type]);
  return <span ref={marker} hidden data-kivo-probe="" />;
}
