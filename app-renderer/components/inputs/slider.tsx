import { type ReactNode, useId } from 'react';
import type { ComponentRendererProps } from '../../component-props.ts';
import { LABEL_LOOK } from './field.tsx';
import { INPUT_VALUES, useInput } from './input-values.ts';

export function SliderComponent(props: ComponentRendererProps<'Slider'>): ReactNode {
  const { label, min = 0, max = 100, step = 1, showValue = true } = props.node;
  const [stored, change] = useInput(props, INPUT_VALUES.Slider);
  const value = Number.isFinite(stored) ? stored : min;
  const id = useId();
  return (
    <div className="flex flex-col gap-1.5">
      {(label || showValue) && (
        <div className="flex items-baseline justify-between gap-3">
          <label htmlFor={id} className={LABEL_LOOK}>
            {props.interpolate(label)}
          </label>
          {showValue && <span className="text-muted-foreground text-sm tabular-nums">{value}</span>}
        </div>
      )}
      <input
        id={id}
        type="range"
        {...{ min, max, step, value }}
        onChange={event => change(event.target.valueAsNumber)}
        className="w-full accent-primary"
      />
    </div>
  );
}
