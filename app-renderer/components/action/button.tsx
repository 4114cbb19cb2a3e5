/*
 * Draws a button whose click dispatches the node's action through `run`, and which shows a spinner
 * while `busy` is set. Disabled and busy are separate states: the first comes from an expression
 * in the node, the second from the running action.
 */
import type { ReactNode } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { evaluate } from '#platform/dsl/expression/evaluate.ts';
import { BusySpinner } from '#platform/ui-kit/controls/busy-spinner.tsx';
import { useBusy } from '#platform/ui-kit/hooks/use-busy.ts';

/**
 * The keys are the values `variant` can take, and each also ends up in a `kivo-button--` class
 * name.
 */
export const BUTTON_VARIANTS = {
  primary: 'bg-primary text-primary-foreground shadow-app hover:opacity-90',
  secondary: 'bg-secondary text-secondary-foreground shadow-app hover:bg-secondary/80',
  destructive: 'bg-destructive text-destructive-foreground shadow-app hover:opacity-90',
  // A wrapped label is aligned like text, since there is no face around it.
  ghost: 'bg-transparent text-start text-foreground hover:bg-accent',
};

/** Minimum heights, because long labels wrap. */
const SIZES = { sm: 'min-h-8 px-3 text-xs', md: 'min-h-9 px-4 text-sm', lg: 'min-h-10 px-6 text-base' };

export function ButtonComponent(props: ComponentRendererProps<'Button'>): ReactNode {
  const { node, evalCtx, dispatch, interpolate } = props;
  const { variant = 'primary', size, onClick, label } = node;
  const [busy, run] = useBusy();
  // Evaluated anew on each render, so the button follows the state its expression reads. Without
  // an expression it is enabled.
  const disabled = Boolean(node.disabled && evaluate(node.disabled, evalCtx));
  // A missing size gives `kivo-button--md kivo-button--auto`, an explicit `md` only the first, so
  // styles can tell the two apart.
  const hooks = `kivo-button kivo-button--${variant} kivo-button--${size ?? 'md kivo-button--auto'}`;
  return (
    <button
      type="button"
      disabled={disabled}
      // Not `disabled`, which would drop the keyboard focus.
      aria-disabled={busy || undefined}
      aria-busy={busy || undefined}
      onClick={() => run(() => dispatch(onClick))}
      className={`${hooks} inline-flex max-w-full items-center justify-center gap-2 rounded-md py-1 font-medium transition-[color,background-color,border-color,opacity,translate] duration-(--motion-duration,160ms) ease-(--motion-ease,ease-out) active:translate-y-px disabled:cursor-not-allowed disabled:opacity-50 aria-disabled:cursor-not-allowed aria-disabled:opacity-50 ${BUTTON_VARIANTS[variant]} ${SIZES[size ?? 'md']}`}
    >
      {busy && <BusySpinner />}
      <span className="min-w-0">{interpolate(label)}</span>
    </button>
  );
}
