import { type ComponentProps, type ReactNode, useId } from 'react';
import type { ExtraProps } from 'react-markdown';
import { toDisplayText } from '#platform/dsl/expression/values.ts';
import { FLOAT_ANCHOR, FLOAT_SCOPE, FLOATING } from '../widgets/floating.ts';

interface GlossaryTermProps extends ComponentProps<'span'>, ExtraProps {
  readonly definitions: ReadonlyMap<string, string>;
  readonly 'data-glossary-term'?: string;
}

/** A glossary term that shows its definition on hover or focus. */
export function GlossaryTerm({ definitions, node: _, ...props }: GlossaryTermProps): ReactNode {
  const id = useId();
  const term = toDisplayText(props['data-glossary-term']);
  const definition = definitions.get(term.toLowerCase());
  if (definition === undefined) return <span {...props} />;
  return (
    <span {...props} className={`group ${FLOAT_SCOPE}`}>
      <button
        type="button"
        aria-describedby={id}
        className={`cursor-help underline decoration-muted-foreground/70 decoration-dotted underline-offset-4 ${FLOAT_ANCHOR}`}
      >
        {term}
      </button>
      <span
        role="tooltip"
        id={id}
        className={`${FLOATING} pointer-events-none m-1.5 hidden w-max max-w-64 rounded bg-foreground px-2 py-1 text-background text-xs leading-snug shadow-md [position-area:bottom] group-focus-within:block group-hover:block`}
      >
        {definition}
      </span>
    </span>
  );
}
