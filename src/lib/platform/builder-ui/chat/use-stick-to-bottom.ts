import { type RefCallback, useCallback, useRef } from 'react';

const STICK_DISTANCE_PX = 80;

/**
 * Keeps a scroll container at its end while its only child grows, unless the user has scrolled up.
 * `stick` resumes following at the next change.
 */
export function useStickToBottom(): { readonly ref: RefCallback<HTMLElement>; readonly stick: () => void } {
  const isStuck = useRef(true);
  const ref = useCallback((scroller: HTMLElement) => {
    let lastTop = 0;
    const onScroll = () => {
      const { scrollTop, scrollHeight, clientHeight } = scroller;
      // Scroll events arrive a frame late, when the content may have grown again. Only scrolling up stops following.
      if (scrollHeight - scrollTop - clientHeight < STICK_DISTANCE_PX) isStuck.current = true;
      else if (scrollTop < lastTop) isStuck.current = false;
      lastTop = scrollTop;
    };
    // A ResizeObserver fires after layout and before paint, so following forces no extra layout.
    const observer = new ResizeObserver(() => {
      if (!isStuck.current) return;
      scroller.scrollTop = scroller.scrollHeight;
      lastTop = scroller.scrollTop;
    });
    for (const element of [scroller, ...scroller.children]) observer.observe(element);
    scroller.addEventListener('scroll', onScroll);
    return () => {
      observer.disconnect();
      scroller.removeEventListener('scroll', onScroll);
    };
  }, []);
  const stick = useCallback(() => {
    isStuck.current = true;
  }, []);
  return { ref, stick };
}
