import { type ReactNode, useRef } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { useWritten } from '#app-renderer/context/use-binding.ts';
import { Field, INPUT_CLASS } from './field.tsx';
import { INPUT_VALUES, useInput } from './input-values.ts';

type PickerProps = ComponentRendererProps<'DatePicker' | 'TimePicker' | 'DateTimePicker'>;

const CONTROLS = { DatePicker: 'date', TimePicker: 'time', DateTimePicker: 'datetime-local' } as const;

/** Without a `max`, Chromium's field for the year takes six digits, and with them the month that is typed after it. */
const LAST = { DatePicker: '9999-12-31', TimePicker: undefined, DateTimePicker: '9999-12-31T23:59' };

function Picker(props: PickerProps): ReactNode {
  const { node } = props;
  const [value, change] = useInput(props, INPUT_VALUES[node.type]);
  const input = useRef<HTMLInputElement>(null);
  // A half-typed date has no value, so React would leave it there for the next record.
  useWritten(node, input, field => {
    if (field.value === '') field.value = '';
  });
  return (
    <Field {...props}>
      {naming => (
        <input
          {...naming}
          ref={input}
          type={CONTROLS[node.type]}
          value={value}
          min={node.min}
          max={node.max ?? LAST[node.type]}
          step={node.type === 'TimePicker' ? node.step : undefined}
          onChange={event => change(event.target.value)}
          className={INPUT_CLASS}
        />
      )}
    </Field>
  );
}

export { Picker as DatePickerComponent, Picker as DateTimePickerComponent, Picker as TimePickerComponent };
