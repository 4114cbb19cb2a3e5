/*
 * Checks the props of a chat panel, which must name its agent and may leave out everything else.
 */
import { z } from 'zod';
import { LocalizableString } from '#platform/dsl/primitives/localizable.ts';
import { AgentName, OperationName } from '#platform/dsl/primitives/strings.ts';
import { Size } from '../props.ts';
import { component } from './component.ts';

/**
 * A missing `allowedOperations` and an empty list both pass and stay distinct after parsing.
 */
export const ChatPanelSchema = component('ChatPanel', {
  agent: AgentName.describe('The key of one of the `agents`.'),
  title: LocalizableString.optional(),
  placeholder: LocalizableString.optional(),
  height: Size.optional(),
  /** What the agent may call from this chat. */
  allowedOperations: z.array(OperationName).optional(),
  suggestions: z.array(z.object({ label: LocalizableString })).optional(),
});
