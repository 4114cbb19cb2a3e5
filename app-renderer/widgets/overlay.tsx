import { createContext, type ReactNode, useContext, useState } from 'react';
import { createPortal } from 'react-dom';

const OverlayTargetContext = createContext<HTMLElement | null>(null);

/** Provides the element, after its children, into which the overlays among them are rendered. */
export function OverlayHost({ children }: { readonly children: ReactNode }): ReactNode {
  const [target, setTarget] = useState<HTMLElement | null>(null);
  return (
    <OverlayTargetContext value={target}>
      {children}
      <div ref={setTarget} className="contents" />
    </OverlayTargetContext>
  );
}

/**
 * Renders a fixed layer into the nearest `OverlayHost`. There no transformed, hidden or sticky ancestor can clip it,
 * and layers stack in the order in which they were opened.
 */
export function Overlay({ children }: { readonly children: ReactNode }): ReactNode {
  const target = useContext(OverlayTargetContext);
  return target && createPortal(children, target);
}
