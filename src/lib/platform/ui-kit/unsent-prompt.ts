// The last prompt for an app's Builder, until the service is known to have it.
import { keepValue, keptValue } from './kept-values.ts';

const keyOf = (appId: string) => `builder prompt ${appId}`;

/** An empty text forgets the prompt. */
export const keepUnsentPrompt = (appId: string, prompt: string): void => keepValue(keyOf(appId), prompt);

export function takeUnsentPrompt(appId: string): string {
  const prompt = keptValue(keyOf(appId), '');
  keepUnsentPrompt(appId, '');
  return prompt;
}
