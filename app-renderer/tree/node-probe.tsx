import { type ReactNode, useLayoutEffect, useRef } from 'react';

/** Marks the element that follows it as the drawing of a node, for tools that inspect a Builder's preview. */
export function NodeProbe({ id, type }: { readonly id: string; readonly type: string }): ReactNode {
  const marker = useRef<HTMLSpanElement>(null);
  // After every drawing: the renderer may have put up another element.
  useLayoutEffect(() => {
    const drawn = marker.current?.nextElementSibling;
    if (!drawn || drawn.hasAttribute('data-kivo-probe')) return;
    drawn.setAttribute('data-kivo-node-id', id);
    drawn.setAttribute('data-kivo-node-type', type);
  });
  return <span ref={marker} hidden data-kivo-probe="" />;
}
