import type { ReactNode } from 'react';
import type { ComponentRendererProps } from '../../component-props.ts';
import { INPUT_VALUES, useInput } from './input-values.ts';

/** Tick boxes and radio buttons in the colours of the app. */
export const TICK_LOOK = 'size-4 shrink-0 accent-primary';

export function CheckboxComponent(props: ComponentRendererProps<'Checkbox'>): ReactNode {
  const [ticked, change] = useInput(props, INPUT_VALUES.Checkbox);
  return (
    <label className="inline-flex items-center gap-2 text-foreground text-sm">
      <input type="checkbox" checked={ticked} onChange={event => change(event.target.checked)} className={TICK_LOOK} />
      {props.interpolate(props.node.label)}
    </label>
  );
}
