import type { ReactNode } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { CHECKBOX_CLASS, fallbackName, InlineField } from './field.tsx';
import { INPUT_VALUES, useInput } from './input-values.ts';

export function CheckboxComponent(props: ComponentRendererProps<'Checkbox'>): ReactNode {
  const [ticked, change] = useInput(props, INPUT_VALUES.Checkbox);
  return (
    <InlineField label={props.interpolate(props.node.label)}>
      <input
        type="checkbox"
        aria-label={fallbackName(props)}
        checked={ticked}
        onChange={event => change(event.target.checked)}
        className={CHECKBOX_CLASS}
      />
    </InlineField>
  );
}
