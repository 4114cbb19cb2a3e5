import type { ReactNode } from 'react';
import type { ComponentRendererProps } from '../../component-props.ts';
import { FIELD_LOOK, Field } from './field.tsx';
import { INPUT_VALUES, useInput } from './input-values.ts';

export function TextareaComponent(props: ComponentRendererProps<'Textarea'>): ReactNode {
  const { rows = 4, placeholder } = props.node;
  const [value, change] = useInput(props, INPUT_VALUES.Textarea);
  return (
    <Field {...props}>
      {id => (
        <textarea
          id={id}
          rows={rows}
          value={value}
          placeholder={placeholder}
          onChange={event => change(event.target.value)}
          className={`${FIELD_LOOK} block resize-y px-3 py-2 text-sm`}
        />
      )}
    </Field>
  );
}
