import { type ComponentProps, type ReactNode, type RefObject, useLayoutEffect, useReducer, useRef } from 'react';

interface WritingAreaProps extends Omit<ComponentProps<'textarea'>, 'value' | 'onChange' | 'ref'> {
  readonly text: string;
  readonly onWrite: (text: string) => void;
  readonly area?: RefObject<HTMLTextAreaElement | null>;
}

/**
 * A text area that shows the text given. Left to React, its `value` would change the element's content with every letter,
 * at which the browser ends the step that the writer can undo.
 */
export function WritingArea({ text, onWrite, area, ...props }: WritingAreaProps): ReactNode {
  const own = useRef<HTMLTextAreaElement>(null);
  const ref = area ?? own;
  const [, redraw] = useReducer(count => count + 1, 0);
  useLayoutEffect(() => {
    if (ref.current && ref.current.value !== text) ref.current.value = text;
  });
  return (
    <textarea
      {...props}
      ref={ref}
      onInput={event => {
        onWrite(event.currentTarget.value);
        // What was written may not have been taken.
        redraw();
      }}
    />
  );
}
