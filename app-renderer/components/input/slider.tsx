import { type ReactNode, useId } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { fallbackName, LABEL_CLASS } from './field.tsx';
import { INPUT_VALUES, useInput } from './input-values.ts';

// Custom styling, because the native track turns white on dark pages.
const THUMB =
  '[&::-webkit-slider-thumb]:size-4 [&::-webkit-slider-thumb]:appearance-none [&::-webkit-slider-thumb]:rounded-full [&::-webkit-slider-thumb]:bg-primary';

export function SliderComponent(props: ComponentRendererProps<'Slider'>): ReactNode {
  const { label, min = 0, max = 100, step = 1, showValue = true } = props.node;
  const [stored, change] = useInput(props, INPUT_VALUES.Slider);
  const value = Number.isFinite(stored) ? stored : min;
  const filled = ((value - min) / (max - min || 1)) * 100;
  const id = useId();
  return (
    <div className="flex flex-col gap-1.5">
      {(label || showValue) && (
        <div className="flex items-baseline justify-between gap-3">
          <label htmlFor={id} className={LABEL_CLASS}>
            {props.interpolate(label)}
          </label>
          {showValue && <span className="text-muted-foreground text-sm tabular-nums">{value}</span>}
        </div>
      )}
      <input
        id={id}
        type="range"
        aria-label={fallbackName(props)}
        {...{ min, max, step, value }}
        onChange={event => change(event.target.valueAsNumber)}
        className={`h-5 w-full appearance-none rounded-full bg-center bg-no-repeat bg-size-[100%_4px] ${THUMB}`}
        style={{ backgroundImage: `linear-gradient(to right, hsl(var(--primary)) ${filled}%, hsl(var(--input)) 0)` }}
      />
    </div>
  );
}
