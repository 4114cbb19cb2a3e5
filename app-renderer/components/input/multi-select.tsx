import type { ReactNode } from 'react';
import { useTranslations } from 'use-intl';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { useOptions } from '#app-renderer/values/options.ts';
import { BatchedItems } from '#app-renderer/widgets/batched-items.tsx';
import { CHECKBOX_CLASS, fallbackName, InlineField, LABEL_CLASS } from './field.tsx';
import { INPUT_VALUES, useInput } from './input-values.ts';

export function MultiSelectComponent(props: ComponentRendererProps<'MultiSelect'>): ReactNode {
  const { node, evalCtx, interpolate } = props;
  const [chosen, change] = useInput(props, INPUT_VALUES.MultiSelect);
  // Keyed by index, since option values may repeat.
  const options = useOptions(node, evalCtx).map((option, key) => ({ ...option, key }));
  const t = useTranslations('runtime');
  const tick = (value: string, ticked: boolean) =>
    change(ticked ? [...new Set([...chosen, value])] : chosen.filter(other => other !== value));
  return (
    <fieldset aria-label={fallbackName(props) ?? interpolate(node.label)} className="flex min-w-0 flex-col gap-1.5">
      {node.label && <span className={LABEL_CLASS}>{interpolate(node.label)}</span>}
      <div className="max-h-48 overflow-y-auto rounded-md border border-input bg-background p-1">
        {options.length === 0 && (
          <p className="px-2 py-1.5 text-muted-foreground text-sm">{node.emptyText ?? t('noOptions')}</p>
        )}
        <BatchedItems items={options} spacer="div">
          {({ key, value, label }) => (
            <InlineField key={key} label={label} className="w-full rounded px-2 py-1.5 hover:bg-muted">
              <input
                type="checkbox"
                checked={chosen.includes(value)}
                onChange={event => tick(value, event.target.checked)}
                className={CHECKBOX_CLASS}
              />
            </InlineField>
          )}
        </BatchedItems>
      </div>
    </fieldset>
  );
}
