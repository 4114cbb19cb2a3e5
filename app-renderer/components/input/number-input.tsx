import type { ReactNode, WheelEvent } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { Field, LINE_LOOK } from './field.tsx';
import { INPUT_VALUES, useInput } from './input-values.ts';

export function NumberInputComponent(props: ComponentRendererProps<'NumberInput'>): ReactNode {
  const { min, max, step, placeholder } = props.node;
  const [value, change] = useInput(props, INPUT_VALUES.NumberInput);
  return (
    <Field {...props}>
      {id => (
        <input
          id={id}
          type="number"
          value={value}
          {...{ min, max, step, placeholder }}
          onChange={event => change(event.target.value)}
          onWheel={keepNumber}
          className={LINE_LOOK}
        />
      )}
    </Field>
  );
}

/** Lets the wheel scroll the page. Of a field that has the focus the browser would turn the number instead. */
function keepNumber({ currentTarget: field }: WheelEvent<HTMLInputElement>): void {
  if (document.activeElement !== field) return;
  field.blur();
  requestAnimationFrame(() => field.focus({ preventScroll: true }));
}
