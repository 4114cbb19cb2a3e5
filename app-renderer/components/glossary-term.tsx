import { type ComponentProps, type ReactNode, useId } from 'react';
import type { ExtraProps } from 'react-markdown';
import { toDisplayText } from '#platform/dsl/expression/values.ts';

interface GlossaryTermProps extends ComponentProps<'span'>, ExtraProps {
  readonly definitions: ReadonlyMap<string, string>;
  readonly 'data-glossary-term'?: string;
}

/** A term in a text, with its meaning for whoever points at it. */
export function GlossaryTerm({ definitions, node: _, ...props }: GlossaryTermProps): ReactNode {
  const id = useId();
  const term = toDisplayText(props['data-glossary-term']);
  const definition = definitions.get(term.toLowerCase());
  if (definition === undefined) return <span {...props} />;
  return (
    <span {...props} className="group relative inline-block">
      <button
        type="button"
        aria-describedby={id}
        className="cursor-help underline decoration-dotted decoration-muted-foreground/70 underline-offset-4"
      >
        {term}
      </button>
      <span
        role="tooltip"
        id={id}
        className="pointer-events-none invisible absolute top-full left-1/2 z-50 mt-1.5 w-max max-w-64 -translate-x-1/2 rounded bg-foreground px-2 py-1 text-background text-xs leading-snug shadow-md group-focus-within:visible group-hover:visible"
      >
        {definition}
      </span>
    </span>
  );
}
