import { type ReactNode, useId } from 'react';
import type { RendererTools } from '#app-renderer/context/component-props.ts';

/** The base classes of text fields and selects. */
export const FIELD_CLASS =
  'kivo-input w-full rounded-md border border-input bg-background text-foreground placeholder:text-muted-foreground';
/** A single-line field. */
export const INPUT_CLASS = `${FIELD_CLASS} h-9 px-3 text-sm`;
export const LABEL_CLASS = 'font-medium text-foreground text-sm';

interface FieldProps extends Pick<RendererTools, 'interpolate'> {
  readonly node: { readonly label?: string | undefined };
  /** Renders the control with the id that the label points at. */
  readonly children: (id: string) => ReactNode;
}

/** A control under its label. */
export function Field({ node: { label }, interpolate, children }: FieldProps): ReactNode {
  const id = useId();
  return (
    <div className="kivo-field flex flex-col gap-1.5">
      {label && (
        <label htmlFor={id} className={`kivo-label ${LABEL_CLASS}`}>
          {interpolate(label)}
        </label>
      )}
      {children(id)}
    </div>
  );
}

/** Checkboxes and radio buttons in the app's colour, aligned with the first line of their label. */
export const CHECKBOX_CLASS = 'mt-0.5 size-4 shrink-0 accent-primary';

interface InlineFieldProps {
  readonly label: string;
  readonly className?: string | undefined;
  readonly children: ReactNode;
}

/** A small control before its label. */
export function InlineField({ label, className = '', children }: InlineFieldProps): ReactNode {
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the control is passed as `children`
    <label className={`inline-flex max-w-full items-start gap-2 text-foreground text-sm ${className}`}>
      {children}
      <span className="min-w-0">{label}</span>
    </label>
  );
}
