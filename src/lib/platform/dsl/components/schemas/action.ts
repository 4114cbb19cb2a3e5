/*
 * Checks the props of components through which the user triggers something. Each schema hands its
 * type name and prop shape to `component`, while the entries nested in a command palette are plain
 * objects without a type of their own. What happens on a click or a choice is data too, held in an
 * `ActionList`.
 */
import { z } from 'zod';
import { ActionList } from '#platform/dsl/primitives/actions.ts';
import { LocalizableString } from '#platform/dsl/primitives/localizable.ts';
import { BareExpression, DataTemplate, LinkTemplate } from '#platform/dsl/primitives/strings.ts';
import { Size } from '../props.ts';
import { component } from './component.ts';

/**
 * Only `label` is required. `disabled` takes an expression without braces, such as
 * `!state.form.name`.
 */
export const ButtonSchema = component('Button', {
  label: LocalizableString,
  variant: z.enum(['primary', 'secondary', 'destructive', 'ghost']).optional(),
  size: Size.optional(),
  onClick: ActionList.optional(),
  disabled: BareExpression.optional(),
});

export const LinkSchema = component('Link', {
  label: LocalizableString,
  to: LinkTemplate,
  variant: z.enum(['default', 'muted']).optional(),
  external: z.boolean().optional(),
});

export const LanguageSwitcherSchema = component('LanguageSwitcher', {
  variant: z.enum(['select', 'buttons']).optional(),
});

/**
 * `z.object` strips unknown keys, so a misspelled `shortcut` vanishes without an error.
 */
export const CommandPaletteCommandSchema = z.object({
  label: LocalizableString,
  hint: z.string().optional(),
  shortcut: z.string().optional().describe('Only shown; a KeyListener or a menu binds the key.'),
  actions: ActionList,
});

/**
 * With `labelField` set to `title`, the field named is each record's `title`.
 */
export const CommandPaletteSourceSchema = z.object({
  source: DataTemplate.describe('A list of records, each of which is `this` in the actions.'),
  labelField: z.string().optional(),
  hintField: z.string().optional(),
  actions: ActionList,
});

/**
 * `commands` and `sources` are both optional, so a palette with neither passes validation.
 */
export const CommandPaletteSchema = component('CommandPalette', {
  hotkey: z.string().optional(),
  placeholder: LocalizableString.optional(),
  commands: z.array(CommandPaletteCommandSchema).optional(),
  sources: z.array(CommandPaletteSourceSchema).optional(),
  open: BareExpression.optional().describe('Opens the palette when it becomes true, and never closes it.'),
  onClose: ActionList.optional(),
});
