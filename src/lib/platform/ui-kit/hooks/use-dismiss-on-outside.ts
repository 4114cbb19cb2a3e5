import { type RefObject, useEffect, useRef } from 'react';

/** While `open`, calls `onClose` on Escape and on a `mousedown` outside the element that holds the returned ref. */
export function useDismissOnOutside<Element extends HTMLElement>(
  open: boolean,
  onClose: () => void,
): RefObject<Element | null> {
  const element = useRef<Element>(null);
  useEffect(() => {
    if (!open) return;
    const subscription = new AbortController();
    const { signal } = subscription;
    document.addEventListener(
      'mousedown',
      ({ target }) => {
        if (!element.current?.contains(target as Node)) onClose();
      },
      { signal },
    );
    document.addEventListener('keydown', ({ key }) => key === 'Escape' && onClose(), { signal });
    return () => subscription.abort();
  }, [open, onClose]);
  return element;
}
