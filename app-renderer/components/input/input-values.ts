import { type BoundProps, useBinding } from '#app-renderer/context/use-binding.ts';
import { toDisplayText, toNumber } from '#platform/dsl/expression/values.ts';

/** Converts between the value in the state and the value of an input's control. */
interface InputValue<Shown, Held = Shown> {
  show(value: unknown): Shown;
  write(held: Held): unknown;
}

const text: InputValue<string> = { show: toDisplayText, write: typed => typed };
const flag: InputValue<boolean> = { show: Boolean, write: on => on };
const moment: InputValue<string> = { show: toDisplayText, write: picked => picked || undefined };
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
  DatePicker: moment,
  TimePicker: moment,
  DateTimePicker: moment,
  Select: text,
  RadioGroup: text,
  Combobox: text,
  MultiSelect: list,
};

/** Binds an input to the state. Returns the control's value and its change handler. */
export function useInput<Shown, Held>(
  props: BoundProps,
  { show, write }: InputValue<Shown, Held>,
): [shown: Shown, change: (held: Held) => void] {
  const binding = useBinding(props);
  return [show(binding.value), held => binding.write(write(held))];
}
