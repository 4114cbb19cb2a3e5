import type { ReactNode } from 'react';
import type { ComponentRendererProps } from '../../component-props.ts';
import { useOptions } from '../../options.ts';
import { Field, LINE_LOOK } from './field.tsx';
import { INPUT_VALUES, useInput } from './input-values.ts';

export function SelectComponent(props: ComponentRendererProps<'Select'>): ReactNode {
  const { node, evalCtx, interpolate } = props;
  const [value, change] = useInput(props, INPUT_VALUES.Select);
  const options = useOptions(node, evalCtx);
  return (
    <Field {...props}>
      {id => (
        <select id={id} value={value} onChange={event => change(event.target.value)} className={`${LINE_LOOK} pl-2`}>
          {node.placeholder && <option value="">{interpolate(node.placeholder)}</option>}
          {options.map((option, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: apps may offer one value twice
            <option key={index} value={option.value}>
              {option.label}
            </option>
          ))}
        </select>
      )}
    </Field>
  );
}
