import type { CSSProperties, ReactNode } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { useLoadStatus } from '#app-renderer/values/data-source.ts';
import { useOptions } from '#app-renderer/values/options.ts';
import { Field, INPUT_CLASS } from './field.tsx';
import { INPUT_VALUES, useInput } from './input-values.ts';

export function SelectComponent(props: ComponentRendererProps<'Select'>): ReactNode {
  const { node, evalCtx, interpolate } = props;
  const [value, change] = useInput(props, INPUT_VALUES.Select);
  const options = useOptions(node, evalCtx);
  const placeholder = node.placeholder && interpolate(node.placeholder);
  const entries = node.placeholder ? [{ value: '', label: placeholder }, ...options] : options;
  const { isLoading, error } = useLoadStatus(node.source ?? '', evalCtx);
  const isLoaded = !isLoading && error === undefined;
  // The browser sizes it to the chosen option, so that each choice would move what is beside it.
  const longest = entries.reduce((length, { label }) => Math.max(length, label?.length ?? 0), 0);
  return (
    <Field {...props}>
      {naming => (
        <select
          {...naming}
          value={value}
          onChange={event => change(event.target.value)}
          style={{ '--longest-option': `${longest}ch` } as CSSProperties}
          className={`${INPUT_CLASS} pl-2`}
        >
          {/* Stands for a value that is no option. If the first option itself were selected, choosing it would not count as
            a change, and it would not be stored. */}
          {entries.every(entry => entry.value !== value) && (
            <option value={value} hidden>
              {value === '' ? placeholder || options[0]?.label : isLoaded ? value : placeholder}
            </option>
          )}
          {entries.map((entry, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: option values may repeat
            <option key={index} value={entry.value}>
              {entry.label}
            </option>
          ))}
        </select>
      )}
    </Field>
  );
}
