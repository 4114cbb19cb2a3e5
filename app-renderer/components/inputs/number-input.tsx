import type { ReactNode } from 'react';
import type { ComponentRendererProps } from '../../component-props.ts';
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
          className={LINE_LOOK}
        />
      )}
    </Field>
  );
}
