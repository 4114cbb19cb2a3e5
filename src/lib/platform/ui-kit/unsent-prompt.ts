// The last prompt of each Builder session, until the service is known to have it.
import { keepValue, keptValue } from './kept-values.ts';

export interface UnsentPrompt {
  readonly text: string;
  /** How many prompts the service's history had before this one. */
  readonly earlierPrompts: number;
}

const keyOf = (appId: string, sessionId: string) => `builder prompt ${appId} ${sessionId}`;
/** A new app's first prompt has no session yet. */
const firstKeyOf = (appId: string) => `builder prompt ${appId}`;

export const keepFirstPrompt = (appId: string, text: string): void => keepValue(firstKeyOf(appId), text);

/** Without a prompt, forgets the last one. */
export function keepUnsentPrompt(appId: string, sessionId: string, prompt: UnsentPrompt | undefined): void {
  keepFirstPrompt(appId, '');
  keepValue(keyOf(appId, sessionId), prompt ?? {});
}

export function keptUnsentPrompt(appId: string, sessionId: string): UnsentPrompt | undefined {
  const first = keptValue(firstKeyOf(appId), '');
  if (first !== '') return { text: first, earlierPrompts: 0 };
  const { text, earlierPrompts } = keptValue<Partial<UnsentPrompt>>(keyOf(appId, sessionId), {});
  return typeof text === 'string' && typeof earlierPrompts === 'number' ? { text, earlierPrompts } : undefined;
}
