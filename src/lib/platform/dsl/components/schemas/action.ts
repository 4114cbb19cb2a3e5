import { z } from 'zod';
import { ActionList } from '#platform/dsl/primitives/actions.ts';
import { LocalizableString } from '#platform/dsl/primitives/localizable.ts';
import { BareExpression, Size, Template } from '../props.ts';
import { component } from './component.ts';

export const ButtonSchema = component('Button', {
  label: LocalizableString,
  variant: z.enum(['primary', 'secondary', 'destructive', 'ghost']).optional(),
  size: Size.optional(),
  onClick: ActionList.optional(),
  disabled: BareExpression.optional(),
});

export const LinkSchema = component('Link', {
  label: LocalizableString,
  to: Template,
  variant: z.enum(['default', 'muted']).optional(),
  external: z.boolean().optional(),
});

export const LanguageSwitcherSchema = component('LanguageSwitcher', {
  variant: z.enum(['select', 'buttons']).optional(),
});

export const CommandPaletteCommandSchema = z.object({
  label: LocalizableString,
  hint: z.string().optional(),
  /** Display only; the key is bound elsewhere. */
  shortcut: z.string().optional(),
  actions: ActionList,
});

export const CommandPaletteSourceSchema = z.object({
  /** Yields a list of rows, each of which is `this` for the actions. */
  source: Template,
  labelField: z.string().optional(),
  hintField: z.string().optional(),
  actions: ActionList,
});

export const CommandPaletteSchema = component('CommandPalette', {
  hotkey: z.string().optional(),
  placeholder: LocalizableString.optional(),
  commands: z.array(CommandPaletteCommandSchema).optional(),
  sources: z.array(CommandPaletteSourceSchema).optional(),
  /** Opens the palette when it turns truthy, and never closes it. */
  open: BareExpression.optional(),
  onClose: ActionList.optional(),
});
