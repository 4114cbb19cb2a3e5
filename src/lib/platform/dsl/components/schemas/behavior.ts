import { z } from 'zod';
import { ActionList } from '#platform/dsl/primitives/actions.ts';
import { LocalizableString } from '#platform/dsl/primitives/localizable.ts';
import { BareExpression } from '#platform/dsl/primitives/strings.ts';
import { component } from './component.ts';

export const TickSchema = component('Tick', {
  /** About 60 times a second at most. */
  intervalMs: z.int().min(16),
  purpose: z.enum(['game', 'animation']).optional(),
  actions: ActionList,
  concurrency: z.enum(['serial-drop', 'serial-queue', 'parallel']).optional(),
});

const bindingSettings = {
  ignoreEditable: z.boolean().optional(),
  preventDefault: z.boolean().optional(),
  allowRepeat: z.boolean().optional(),
};

export const KeyBindingFullSchema = z
  .object({ onKeyDown: ActionList.optional(), onKeyUp: ActionList.optional(), ...bindingSettings })
  .refine(binding => binding.onKeyDown !== undefined || binding.onKeyUp !== undefined, {
    error: 'KeyBinding needs onKeyDown or onKeyUp',
  });

/** The short form runs on key down, with the settings of the listener. */
export const KeyBindingSchema = z.union([ActionList, KeyBindingFullSchema]);

export const KeyListenerSchema = component('KeyListener', {
  ...bindingSettings,
  keys: z
    .record(z.string(), KeyBindingSchema)
    .describe(
      'By key, such as "Mod+S", "Shift+ArrowUp" or "F2". Mod is Ctrl, and Command on a Mac. ' +
        'They work in text fields only if `ignoreEditable` is false.',
    ),
});

export const ContextMenuItemSchema = z.object({
  label: LocalizableString.optional(),
  kind: z.enum(['item', 'separator']).optional(),
  actions: ActionList.optional(),
  disabled: BareExpression.optional(),
  danger: z.boolean().optional(),
});

export const ContextMenuSchema = component('ContextMenu', {
  items: z.array(ContextMenuItemSchema).min(1),
});
