import { type ReactNode, useId } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { type Option, useOptions } from '#app-renderer/values/options.ts';
import { moveChoice } from '#platform/ui-kit/move-choice.ts';
import { CHECKBOX_CLASS, fallbackName, InlineField, LABEL_CLASS } from './field.tsx';
import { INPUT_VALUES, useInput } from './input-values.ts';

export function RadioGroupComponent(props: ComponentRendererProps<'RadioGroup'>): ReactNode {
  const { node, evalCtx, interpolate } = props;
  const [chosen, choose] = useInput(props, INPUT_VALUES.RadioGroup);
  const options = useOptions(node, evalCtx);
  const Choices = node.variant === 'chips' ? Chips : Radios;
  return (
    <div
      role="radiogroup"
      aria-label={fallbackName(props) ?? interpolate(node.label)}
      onKeyDown={moveChoice}
      className="kivo-field flex flex-col gap-1.5"
    >
      {node.label && (
        <span className={`${node.variant === 'chips' ? 'kivo-label' : ''} ${LABEL_CLASS}`}>
          {interpolate(node.label)}
        </span>
      )}
      <Choices options={options} chosen={chosen} onChoose={choose} inRow={node.orientation === 'horizontal'} />
    </div>
  );
}

interface ChoicesProps {
  readonly options: readonly Option[];
  readonly chosen: string;
  readonly onChoose: (value: string) => void;
  readonly inRow: boolean;
}

function Radios({ options, chosen, onChoose, inRow }: ChoicesProps): ReactNode {
  const name = useId();
  return (
    <div className={inRow ? 'flex flex-wrap gap-x-4 gap-y-2' : 'flex flex-col gap-2'}>
      {options.map(({ value, label }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: option values may repeat
        <InlineField key={index} label={label}>
          <input
            type="radio"
            name={name}
            checked={value === chosen}
            onChange={() => onChoose(value)}
            className={CHECKBOX_CLASS}
          />
        </InlineField>
      ))}
    </div>
  );
}

function Chips({ options, chosen, onChoose }: ChoicesProps): ReactNode {
  const reachable = Math.max(
    0,
    options.findIndex(({ value }) => value === chosen),
  );
  return (
    <div className="kivo-chips flex flex-wrap gap-2">
      {options.map(({ value, label }, index) => {
        const active = value === chosen;
        return (
          // biome-ignore lint/a11y/useSemanticElements: a native radio fires no event when it is clicked while checked
          <button
            // biome-ignore lint/suspicious/noArrayIndexKey: option values may repeat
            key={index}
            type="button"
            role="radio"
            aria-checked={active}
            tabIndex={index === reachable ? 0 : -1}
            onClick={() => onChoose(value)}
            className={`kivo-chip min-h-8 max-w-full rounded-full border px-3 text-sm ${active ? 'kivo-chip--active border-primary bg-primary text-primary-foreground' : 'border-input bg-background text-foreground hover:bg-muted'}`}
          >
            {label}
          </button>
        );
      })}
    </div>
  );
}
