import { type ComponentProps, type PointerEvent, useRef, useState } from 'react';
import { useTranslations } from 'use-intl';

/** Called when a drag starts. Returns the function that turns the distance moved, in pixels, into the new value. */
type BeginResize<Value> = () => (distance: number) => Value;

export interface Resize<Value> {
  /** The value to show: the dragged one during a drag, else the stored one. */
  readonly value: Value;
  /** The props of a separator that moves along the given axis. */
  separatorProps(axis: 'x' | 'y', begin: BeginResize<Value>): ComponentProps<'div'>;
}

const KEY_STEP_PX = 16;
const KEY_DIRECTIONS: Readonly<Record<'x' | 'y', Readonly<Record<string, number>>>> = {
  x: { ArrowLeft: -1, ArrowRight: 1 },
  y: { ArrowUp: -1, ArrowDown: 1 },
};

/** Resizing by pointer and arrow keys. `commit` is called once for each drag or key press, not for every move. */
export function useResize<Value>(stored: Value, commit: (value: Value) => void): Resize<Value> {
  const t = useTranslations('runtime.windowShell');
  const [dragged, setDragged] = useState<Value>();
  const drag = useRef<{ valueAt: (event: PointerEvent) => Value; last: Value }>(undefined);

  const finish = (value: Value) => {
    drag.current = undefined;
    setDragged(undefined);
    commit(value);
  };

  return {
    value: dragged ?? stored,
    separatorProps: (axis, begin) => ({
      role: 'separator',
      tabIndex: 0,
      'aria-label': t('resize'),
      'aria-orientation': axis === 'x' ? 'vertical' : 'horizontal',
      onPointerDown(event) {
        if (event.button !== 0) return;
        event.preventDefault();
        event.currentTarget.setPointerCapture(event.pointerId);
        const coordinate = axis === 'x' ? 'clientX' : 'clientY';
        const start = event[coordinate];
        const resize = begin();
        drag.current = { valueAt: moved => resize(moved[coordinate] - start), last: resize(0) };
      },
      onPointerMove(event) {
        if (!drag.current) return;
        drag.current.last = drag.current.valueAt(event);
        setDragged(drag.current.last);
      },
      onPointerUp: event => drag.current && finish(drag.current.valueAt(event)),
      // `pointercancel` carries no coordinates.
      onPointerCancel: () => drag.current && finish(drag.current.last),
      onKeyDown(event) {
        const direction = KEY_DIRECTIONS[axis][event.key];
        if (!direction) return;
        event.preventDefault();
        commit(begin()(direction * KEY_STEP_PX));
      },
    }),
  };
}
