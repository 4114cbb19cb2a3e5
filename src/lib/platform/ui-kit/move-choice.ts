import type { KeyboardEvent } from 'react';

const STEPS: Readonly<Record<string, number>> = { ArrowRight: 1, ArrowDown: 1, ArrowLeft: -1, ArrowUp: -1 };

/**
 * The `onKeyDown` handler of a tab list or radio group with a roving tabindex: arrow keys focus and select the next
 * item.
 */
export function moveChoice(event: KeyboardEvent<HTMLElement>): void {
  const step = STEPS[event.key];
  const choices = [...event.currentTarget.querySelectorAll<HTMLElement>('[role=tab], [role=radio]')];
  const at = choices.indexOf(event.target as HTMLElement);
  if (step === undefined || at < 0) return;
  event.preventDefault();
  const next = choices.at((at + step) % choices.length);
  next?.focus();
  next?.click();
}
