import { z } from 'zod';
import { ActionList } from '#platform/dsl/primitives/actions.ts';
import { LocalizableString } from '#platform/dsl/primitives/localizable.ts';
import { BareExpression, Size } from '../props.ts';
import { Children, component } from './component.ts';

export const ModalSchema = component('Modal', {
  open: BareExpression,
  title: LocalizableString.optional(),
  size: Size.optional(),
  /** Must change what `open` reads: a modal never closes by itself. */
  onClose: ActionList.optional(),
  children: Children,
});

export const TooltipSchema = component('Tooltip', {
  content: LocalizableString,
  side: z.enum(['top', 'bottom', 'left', 'right']).optional(),
  children: Children,
});
