import { ChevronDown, ChevronUp } from 'lucide-react';
import { type KeyboardEvent, type ReactNode, useRef, useState } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { useBinding, useWritten } from '#app-renderer/context/use-binding.ts';
import { toDisplayText } from '#platform/dsl/expression/values.ts';
import { Field, INPUT_CLASS } from './field.tsx';
import { formatNumberText, parseNumberText } from './number-text.ts';

type Props = ComponentRendererProps<'NumberInput'>;

const STEPS = [
  { key: 'ArrowUp', direction: 1, Icon: ChevronUp },
  { key: 'ArrowDown', direction: -1, Icon: ChevronDown },
] as const;

/**
 * A text field, because `<input type="number">` silently drops the keys that it doesn't know, and only knows the
 * decimal separators of the browser's installed language packs.
 */
export function NumberInputComponent(props: Props): ReactNode {
  const { node } = props;
  const { value, write } = useBinding(props);
  // What the user typed stays while it means the stored value: "1," must not turn into "1".
  const [draft, setDraft] = useState<{ readonly text: string; readonly value: number | undefined }>();
  const input = useRef<HTMLInputElement>(null);
  // A text that is no number belongs to one record, and the next one may have no value either.
  useWritten(node, input, () => setDraft(previous => (previous?.value === undefined ? undefined : previous)));
  const stored = typeof value === 'number' ? formatNumberText(value) : toDisplayText(value);
  const text = draft && draft.value === value ? draft.text : stored;
  const number = typeof value === 'number' ? value : text === '' ? undefined : parseNumberText(text);

  const change = (text: string) => {
    const value = parseNumberText(text);
    setDraft({ text, value });
    write(value);
  };
  const step = (direction: number) => {
    const next = stepped(number, direction, node);
    if (next !== number) change(formatNumberText(next));
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const direction = STEPS.find(({ key }) => key === event.key)?.direction;
    if (!direction || event.nativeEvent.isComposing) return;
    event.preventDefault();
    step(direction);
  };

  return (
    <Field {...props}>
      {naming => (
        <div className="group/number relative">
          <input
            {...naming}
            ref={input}
            role="spinbutton"
            inputMode="decimal"
            autoComplete="off"
            value={text}
            placeholder={node.placeholder}
            aria-valuenow={number}
            aria-valuemin={node.min}
            aria-valuemax={node.max}
            aria-invalid={number === undefined && !/^[-+]?[.,]?$/.test(text)}
            onChange={event => change(event.target.value)}
            onKeyDown={onKeyDown}
            className={`${INPUT_CLASS} pr-7 aria-invalid:border-destructive aria-invalid:text-destructive`}
          />
          <div
            aria-hidden="true"
            className="absolute inset-y-0.5 right-1 grid opacity-0 group-focus-within/number:opacity-100 group-hover/number:opacity-100"
          >
            {STEPS.map(({ key, direction, Icon }) => (
              <button
                key={key}
                type="button"
                tabIndex={-1}
                // Keep the focus in the field.
                onMouseDown={event => event.preventDefault()}
                onClick={() => step(direction)}
                className="px-1 text-muted-foreground hover:text-foreground"
              >
                <Icon size={12} />
              </button>
            ))}
          </div>
        </div>
      )}
    </Field>
  );
}

/** Lets a detached native field do the stepping: it snaps to the step, clamps, and has no floating-point error. */
function stepped(from: number | undefined, direction: number, { min, max, step }: Props['node']): number {
  const field = document.createElement('input');
  Object.assign(field, { type: 'number', min: min ?? '', max: max ?? '', step: step ?? '', value: from ?? '' });
  field.stepUp(direction);
  return Number(field.value);
}
