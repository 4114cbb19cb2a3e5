import { z } from 'zod';
import { ActionList } from '#platform/dsl/primitives/actions.ts';
import { LocalizableString } from '#platform/dsl/primitives/localizable.ts';
import { IconName, PositiveInt, StatePath, Template } from '../props.ts';
import { component } from './component.ts';

const label = LocalizableString.optional();
const placeholder = LocalizableString.optional();
/** The state path that holds the input's value. */
const bindTo = StatePath.optional();
/** Runs after the value has been written, with `this.value`. */
const onChange = ActionList.optional();

/** An entry is its own label, or has a label that is not interpolated. */
const options = z
  .array(z.union([z.string(), z.object({ value: z.union([z.string(), z.number()]), label: LocalizableString })]))
  .optional();
/** Yields a list of such entries, for use without `options`. */
const source = Template.optional();

export const TextInputSchema = component('TextInput', {
  label,
  placeholder,
  bindTo,
  onChange,
  size: z.literal('lg').optional(),
  icon: IconName.optional(),
});

export const TextareaSchema = component('Textarea', {
  label,
  placeholder,
  bindTo,
  onChange,
  rows: PositiveInt.optional(),
});

export const NumberInputSchema = component('NumberInput', {
  label,
  placeholder,
  bindTo,
  onChange,
  min: z.number().optional(),
  max: z.number().optional(),
  step: z.number().optional(),
});

export const CheckboxSchema = component('Checkbox', { label: LocalizableString, bindTo, onChange });

export const DatePickerSchema = component('DatePicker', {
  label,
  bindTo,
  onChange,
  /** "YYYY-MM-DD". */
  min: z.string().optional(),
  max: z.string().optional(),
});

export const SelectSchema = component('Select', { label, bindTo, placeholder, options, source, onChange });

export const RadioGroupSchema = component('RadioGroup', {
  label,
  bindTo,
  options,
  source,
  onChange,
  orientation: z.enum(['horizontal', 'vertical']).optional(),
  variant: z.literal('chips').optional(),
});

export const MultiSelectSchema = component('MultiSelect', {
  label,
  bindTo,
  options,
  source,
  /** Not interpolated. */
  emptyText: LocalizableString.optional(),
  onChange,
});

export const FileUploadSchema = component('FileUpload', {
  label,
  /** What the file picker offers: MIME types and extensions, separated by commas. */
  accept: z.string().optional(),
  multiple: z.boolean().optional(),
  /** Runs once for each uploaded file, which is `this`. */
  onChange,
});

export const SliderSchema = component('Slider', {
  label,
  bindTo,
  min: z.number().optional(),
  max: z.number().optional(),
  step: z.number().optional(),
  showValue: z.boolean().optional(),
  onChange,
});

export const SwitchSchema = component('Switch', { label, bindTo, onChange });

export const TimePickerSchema = component('TimePicker', {
  label,
  bindTo,
  onChange,
  /** "HH:MM". */
  min: z.string().optional(),
  max: z.string().optional(),
  /** Seconds. */
  step: z.number().optional(),
});

export const DateTimePickerSchema = component('DateTimePicker', {
  label,
  bindTo,
  onChange,
  /** "YYYY-MM-DDTHH:MM". */
  min: z.string().optional(),
  max: z.string().optional(),
});

export const ComboboxSchema = component('Combobox', {
  label,
  bindTo,
  /** This and `emptyText` are not interpolated. */
  placeholder,
  options,
  source,
  emptyText: LocalizableString.optional(),
  onChange,
});

export const RichTextEditorSchema = component('RichTextEditor', {
  label,
  bindTo,
  /** Not interpolated. */
  placeholder,
  rows: PositiveInt.optional(),
  onChange,
});

export const DropZoneSchema = component('DropZone', {
  label,
  hint: LocalizableString.optional(),
  accept: z.string().optional(),
  multiple: z.boolean().optional(),
  /** Runs once for each drop or pick, with `this.files`, `this.paths` and `this.count`. */
  onDrop: ActionList.optional(),
});
