import type { ReactNode } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { WritingArea } from '#platform/ui-kit/controls/writing-area.tsx';
import { FIELD_CLASS, Field } from './field.tsx';
import { INPUT_VALUES, useInput } from './input-values.ts';

export function TextareaComponent(props: ComponentRendererProps<'Textarea'>): ReactNode {
  const { rows = 4, placeholder } = props.node;
  const [value, change] = useInput(props, INPUT_VALUES.Textarea);
  return (
    <Field {...props}>
      {naming => (
        <WritingArea
          {...naming}
          rows={rows}
          text={value}
          placeholder={placeholder}
          onWrite={change}
          className={`${FIELD_CLASS} block resize-y px-3 py-2 text-sm`}
        />
      )}
    </Field>
  );
}
