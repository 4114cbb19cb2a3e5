import { type ReactNode, useId } from 'react';
import type { RendererTools } from '#app-renderer/context/component-props.ts';

/** The frame of everything that people type into or pick from. */
export const FIELD_LOOK =
  'kivo-input w-full rounded-md border border-input bg-background text-foreground placeholder:text-muted-foreground';
/** A field of one line. */
export const LINE_LOOK = `${FIELD_LOOK} h-9 px-3 text-sm`;
export const LABEL_LOOK = 'font-medium text-foreground text-sm';

interface FieldProps extends Pick<RendererTools, 'interpolate'> {
  readonly node: { readonly label?: string | undefined };
  /** Draws the control with the id by which its label finds it. */
  readonly children: (id: string) => ReactNode;
}

/** A control under its label. */
export function Field({ node: { label }, interpolate, children }: FieldProps): ReactNode {
  const id = useId();
  return (
    <div className="flex flex-col gap-1.5">
      {label && (
        <label htmlFor={id} className={`kivo-label ${LABEL_LOOK}`}>
          {interpolate(label)}
        </label>
      )}
      {children(id)}
    </div>
  );
}

/** Tick boxes and radio buttons in the colours of the app, level with the first line of their label. */
export const TICK_LOOK = 'mt-0.5 size-4 shrink-0 accent-primary';

interface TickFieldProps {
  readonly label: string;
  readonly className?: string | undefined;
  readonly children: ReactNode;
}

/** A small control before its label. */
export function TickField({ label, className = '', children }: TickFieldProps): ReactNode {
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the control is what callers put in
    <label className={`inline-flex max-w-full items-start gap-2 text-foreground text-sm ${className}`}>
      {children}
      <span className="min-w-0">{label}</span>
    </label>
  );
}
