import { type BoundProps, useBinding } from '#app-renderer/context/use-binding.ts';
import { toDisplayText, toNumber } from '#platform/dsl/expression/values.ts';

/** Converts between the value in the state and the value of an input's control. */
interface InputValue<Shown, Entered = Shown> {
  show(value: unknown): Shown;
  write(value: Entered): unknown;
}

const text: InputValue<string> = { show: toDisplayText, write: typed => typed };
const flag: InputValue<boolean> = { show: Boolean, write: on => on };
const dateTime: InputValue<string> = { show: toDisplayText, write: picked => picked || undefined };
const position: InputValue<number> = { show: toNumber, write: moved => moved };

const list: InputValue<readonly string[]> = {
  show: value => (Array.isArray(value) ? value.map(toDisplayText) : []),
  write: chosen => chosen,
};

export const INPUT_VALUES = {
  TextInput: text,
  Textarea: text,
  RichTextEditor: text,
  Slider: position,
  Checkbox: flag,
  Switch: flag,
  DatePicker: dateTime,
  TimePicker: dateTime,
  DateTimePicker: dateTime,
  Select: text,
  RadioGroup: text,
  Combobox: text,
  MultiSelect: list,
};

/** Binds an input to the state. Returns the control's value and its change handler. */
export function useInput<Shown, Entered>(
  props: BoundProps,
  { show, write }: InputValue<Shown, Entered>,
): [shown: Shown, change: (value: Entered) => Promise<void> | undefined] {
  const binding = useBinding(props);
  return [show(binding.value), value => binding.write(write(value))];
}
