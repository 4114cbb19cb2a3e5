import { type ReactNode, useId } from 'react';
import type { RendererTools } from '#app-renderer/context/component-props.ts';

/** The base classes of text fields and selects. */
export const FIELD_CLASS =
  'kivo-input w-full rounded-md border border-input bg-background text-foreground placeholder:text-muted-foreground';
/** A single-line field. */
export const INPUT_CLASS = `${FIELD_CLASS} h-9 px-3 text-sm`;
export const LABEL_CLASS = 'font-medium text-foreground text-sm';

interface LabelledProps extends Pick<RendererTools, 'interpolate'> {
  readonly node: { readonly type: string } & Partial<
    Record<'label' | 'placeholder' | 'bindTo' | 'id', string | undefined>
  >;
}

/**
 * The accessible name of an input that shows no label: its placeholder, or else the words of what the author called it.
 * "form.dueDate" gives "due Date".
 */
export function fallbackName({ node, interpolate }: LabelledProps): string | undefined {
  if (interpolate(node.label)) return undefined;
  const identifier = node.bindTo?.split('.').at(-1) || node.id || node.type;
  return interpolate(node.placeholder) || identifier.replace(/[-_]|(?<=[a-z])(?=[A-Z])/g, ' ');
}

interface FieldProps extends LabelledProps {
  /** Renders the control with the attributes that name it. */
  readonly children: (naming: { readonly id: string; readonly 'aria-label': string | undefined }) => ReactNode;
}

/** A control under its label. */
export function Field({ node, interpolate, children }: FieldProps): ReactNode {
  const { label } = node;
  const id = useId();
  return (
    <div className="kivo-field flex flex-col gap-1.5">
      {label && (
        <label htmlFor={id} className={`kivo-label ${LABEL_CLASS}`}>
          {interpolate(label)}
        </label>
      )}
      {children({ id, 'aria-label': fallbackName({ node, interpolate }) })}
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
