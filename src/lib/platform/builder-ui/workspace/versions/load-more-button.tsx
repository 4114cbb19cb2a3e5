import { type ReactNode, useEffect, useEffectEvent, useRef } from 'react';
import { BusySpinner } from '#platform/ui-kit/controls/busy-spinner.tsx';
import { ShellButton } from '#platform/ui-kit/controls/shell-button.tsx';

export interface LoadMoreButtonProps {
  readonly onLoadMore: () => void;
  readonly loading: boolean;
  /** Also calls `onLoadMore` when the button comes into view. */
  readonly loadsOnScroll: boolean;
  readonly label: string;
  readonly loadingLabel: string;
}

const LOOKAHEAD = '80px';

export function LoadMoreButton(props: LoadMoreButtonProps): ReactNode {
  const { onLoadMore, loading, loadsOnScroll, label, loadingLabel } = props;
  const button = useRef<HTMLButtonElement>(null);
  const loadMore = useEffectEvent(onLoadMore);
  useEffect(() => {
    if (loading || !loadsOnScroll || !button.current) return;
    const observer = new IntersectionObserver(
      entries => {
        if (entries.at(-1)?.isIntersecting) loadMore();
      },
      // Unlike `rootMargin`, this also reaches past the edge of a scrolling ancestor.
      { scrollMargin: LOOKAHEAD },
    );
    observer.observe(button.current);
    return () => observer.disconnect();
  }, [loading, loadsOnScroll]);
  return (
    <ShellButton ref={button} disabled={loading} onClick={() => onLoadMore()} className="w-full">
      {loading && <BusySpinner />}
      {loading ? loadingLabel : label}
    </ShellButton>
  );
}
