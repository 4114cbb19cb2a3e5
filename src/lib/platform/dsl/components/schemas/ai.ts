import { z } from 'zod';
import { LocalizableString } from '#platform/dsl/primitives/localizable.ts';
import { Size } from '../props.ts';
import { component } from './component.ts';

export const ChatPanelSchema = component('ChatPanel', {
  /** The key of one of the app's agents. */
  agent: z.string(),
  title: LocalizableString.optional(),
  placeholder: LocalizableString.optional(),
  height: Size.optional(),
  /** What the agent may call from this chat. */
  allowedOperations: z.array(z.string()).optional(),
  suggestions: z.array(z.object({ label: LocalizableString })).optional(),
});
