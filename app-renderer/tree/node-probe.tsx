import { type ReactNode, useLayoutEffect, useRef } from 'react';

/** Tags its next sibling with a node's id and type, for tools that inspect the Builder's preview. */
export function NodeProbe({ id, type }: { readonly id: string; readonly type: string }): ReactNode {
  const marker = useRef<HTMLSpanElement>(null);
  // No dependency array: any render may replace the sibling.
  useLayoutEffect(() => {
    const element = marker.current?.nextElementSibling;
    if (!element || element.hasAttribute('data-kivo-probe')) return;
    element.setAttribute('data-kivo-node-id', id);
    element.setAttribute('data-kivo-node-type', type);
  });
  return <span ref={marker} hidden data-kivo-probe="" />;
}
