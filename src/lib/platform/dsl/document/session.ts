import { z } from 'zod';
import { ActionList } from '../primitives/actions.ts';
import { FreeMap } from '../primitives/schema-parts.ts';

/** How the app's sessions start, are named and are presented. */
export const SessionSchema = z.object({
  scope: z.enum(['app', 'user', 'global']).default('app'),
  /** "single": one session for each viewer, resumed at every visit; absent means "multi". */
  mode: z.enum(['multi', 'single']).optional(),
  modeSource: z.enum(['llm', 'user']).optional(),
  initialState: FreeMap.optional(),
  persist: z.array(z.string()).optional(),
  reset: z.array(z.string()).optional(),
  /** How a blank session gets its name after a viewer's first meaningful input. */
  titleHint: z
    .object({
      /** Parameters of the operation call that tell the naming model what the session is about. */
      from: z.array(z.string()).optional(),
      /** A bare expression over the saved state. A non-empty text is the name, and no model is asked. */
      expression: z.string().optional(),
    })
    .optional(),
  /** Runs once in the life of a session, at its first open. */
  onCreate: ActionList.optional(),
});
export type SessionBlock = z.infer<typeof SessionSchema>;
export type TitleHint = NonNullable<SessionBlock['titleHint']>;
