import { type ComponentProps, type ReactNode, type RefObject, useLayoutEffect, useReducer, useRef } from 'react';

interface WritingAreaProps extends Omit<ComponentProps<'textarea'>, 'value' | 'onChange' | 'ref'> {
  readonly text: string;
  readonly onWrite: (text: string) => void;
  readonly area?: RefObject<HTMLTextAreaElement | null>;
}

/**
 * A controlled textarea that keeps native undo grouping. React's `value` rewrites the element's content on every
 * keystroke, which makes each character its own undo step.
 */
export function WritingArea({ text, onWrite, area, ...props }: WritingAreaProps): ReactNode {
  const own = useRef<HTMLTextAreaElement>(null);
  const ref = area ?? own;
  const [, rerender] = useReducer(count => count + 1, 0);
  const reported = useRef<string>(undefined);
  useLayoutEffect(() => {
    reported.current = undefined;
    if (ref.current && ref.current.value !== text) ref.current.value = text;
  });
  return (
    <textarea
      {...props}
      ref={ref}
      onInput={({ currentTarget: { value } }) => {
        // Inserting several lines at once fires an event for each line, all with the final value.
        if (value === reported.current) return;
        reported.current = value;
        onWrite(value);
        // The write may be rejected; re-render so that the effect restores `text`.
        rerender();
      }}
    />
  );
}
