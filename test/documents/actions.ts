import type { ActionList } from '#platform/dsl/primitives/actions.ts';

/** An action list that writes one value to the session state. */
export const setState = (target: string, value: string | number | boolean | null): ActionList => [
  { type: 'state.set', target, value },
];

/** An action list that adds one to a counter in the session state. */
export const increment = (target: string): ActionList => setState(target, `{{ (state.${target} ?? 0) + 1 }}`);
