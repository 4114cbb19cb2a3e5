import { z } from 'zod';
import { LocalizableString } from '#platform/dsl/primitives/localizable.ts';
import { Tone } from '../props.ts';
import { component } from './component.ts';

export const BadgeSchema = component('Badge', {
  label: LocalizableString,
  variant: Tone.optional(),
});

export const AlertSchema = component('Alert', {
  title: LocalizableString.optional(),
  description: LocalizableString.optional(),
  variant: z.enum(['info', 'success', 'warning', 'destructive']).optional(),
});
