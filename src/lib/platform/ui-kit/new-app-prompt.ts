// Carries a new app's first prompt from the launchpad to the Builder screen of the same window.
import type { ModelTier } from '#rarezaz/shared/cloud.ts';

export interface NewAppPrompt {
  readonly prompt: string;
  /** Null if the service offered no tiers. */
  readonly modelTier: ModelTier | null;
}

const pending = new Map<string, NewAppPrompt>();

export function stashNewAppPrompt(appId: string, prompt: NewAppPrompt): void {
  pending.set(appId, prompt);
}

/** Leaves the prompt in place, because the Builder screen may close before it could be sent. */
export const newAppPrompt = (appId: string): NewAppPrompt | undefined => pending.get(appId);

/** Removes the prompt, so that it is sent only once. */
export function takeNewAppPrompt(appId: string): NewAppPrompt | undefined {
  const prompt = pending.get(appId);
  pending.delete(appId);
  return prompt;
}
