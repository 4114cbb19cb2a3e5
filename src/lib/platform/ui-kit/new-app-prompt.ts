// Carries a new app's first prompt from the launchpad to the Builder screen of the same window.
import type { ModelTier } from '#rarezaz/shared/cloud.ts';
import { keepFirstPrompt } from './unsent-prompt.ts';

export interface NewAppPrompt {
  readonly prompt: string;
  /** Null if the service offered no tiers. */
  readonly modelTier: ModelTier | null;
}

const pending = new Map<string, NewAppPrompt>();

export function stashNewAppPrompt(appId: string, prompt: NewAppPrompt): void {
  pending.set(appId, prompt);
  keepFirstPrompt(appId, prompt.prompt);
}

/** Removes the prompt, so that it is sent only once. */
export function takeNewAppPrompt(appId: string): NewAppPrompt | undefined {
  const prompt = pending.get(appId);
  pending.delete(appId);
  return prompt;
}
