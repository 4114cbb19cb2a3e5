import type { ReactNode } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { fallbackName, InlineField } from './field.tsx';
import { INPUT_VALUES, useInput } from './input-values.ts';

export function SwitchComponent(props: ComponentRendererProps<'Switch'>): ReactNode {
  const [on, change] = useInput(props, INPUT_VALUES.Switch);
  return (
    <InlineField label={props.interpolate(props.node.label)}>
      <button
        type="button"
        role="switch"
        aria-label={fallbackName(props)}
        aria-checked={on}
        onClick={() => change(!on)}
        className={`inline-flex h-5 w-9 shrink-0 items-center rounded-full px-0.5 transition-colors ${on ? 'bg-primary' : 'bg-muted-foreground/60'}`}
      >
        <span
          className={`size-4 rounded-full bg-background shadow-sm transition-transform ${on ? 'translate-x-4' : ''}`}
        />
      </button>
    </InlineField>
  );
}
