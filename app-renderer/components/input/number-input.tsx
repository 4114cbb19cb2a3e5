import type { ReactNode, WheelEvent } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { Field, INPUT_CLASS } from './field.tsx';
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
          className={INPUT_CLASS}
        />
      )}
    </Field>
  );
}

/** Lets the wheel scroll the page. On a focused number input the browser would change the value instead. */
function keepNumber({ currentTarget: field }: WheelEvent<HTMLInputElement>): void {
  if (document.activeElement !== field) return;
  field.blur();
  requestAnimationFrame(() => field.focus({ preventScroll: true }));
}
