import { type ReactNode, useState } from 'react';
import { useTranslations } from 'use-intl';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { useBinding } from '#app-renderer/context/use-binding.ts';
import { renderChildren } from '#app-renderer/widgets/render-children.tsx';
import { clamp } from '#base/clamp.ts';
import { evaluate } from '#platform/dsl/expression/evaluate.ts';
import { toNumber } from '#platform/dsl/expression/values.ts';
import { useBusy } from '#platform/ui-kit/hooks/use-busy.ts';
import { StepHeader } from './step-header.tsx';

const FOOTER_BUTTON = 'h-9 rounded-md px-4 font-medium text-sm';

export function StepperComponent(props: ComponentRendererProps<'Stepper'>): ReactNode {
  const { node, evalCtx, dispatch, interpolate, renderChild } = props;
  const { steps, bindTo, onComplete } = node;
  const t = useTranslations('runtime.stepper');
  const binding = useBinding(props);
  const [ownPosition, setOwnPosition] = useState(0);
  const [completing, complete] = useBusy();

  const current = clamp(stepNumber(bindTo === undefined ? ownPosition : binding.value), 0, steps.length - 1);
  const moveTo = bindTo === undefined ? setOwnPosition : binding.write;
  const step = steps[current];
  const canNext = !step?.canNext || Boolean(evaluate(step.canNext, evalCtx));
  const isLast = current === steps.length - 1;
  const finish = () => {
    if (onComplete) complete(() => dispatch(onComplete));
  };

  return (
    <div className="flex flex-col gap-4">
      <StepHeader labels={steps.map(({ label }) => interpolate(label))} current={current} onMove={moveTo} />
      <div key={current} className="flex flex-col gap-3">
        {renderChildren(step?.children, renderChild)}
      </div>
      <div className="flex items-center justify-between gap-3 border-border border-t pt-3">
        <button
          type="button"
          onClick={() => moveTo(current - 1)}
          className={`${FOOTER_BUTTON} text-muted-foreground hover:bg-muted hover:text-foreground ${current === 0 ? 'invisible' : ''}`}
        >
          {t('back')}
        </button>
        <span className="text-muted-foreground text-xs tabular-nums">
          {current + 1} / {steps.length}
        </span>
        <button
          // Another button, so that a double click on "Next" doesn't finish.
          key={isLast ? 'finish' : 'next'}
          type="button"
          disabled={!canNext}
          aria-disabled={completing || undefined}
          onClick={isLast ? finish : () => moveTo(current + 1)}
          className={`${FOOTER_BUTTON} bg-primary text-primary-foreground hover:opacity-90 disabled:opacity-50 aria-disabled:opacity-50`}
        >
          {t(isLast ? 'finish' : 'next')}
        </button>
      </div>
    </div>
  );
}

/** Parses a stored step index. A non-numeric value means the first step. */
function stepNumber(stored: unknown): number {
  const number = toNumber(stored);
  return Number.isFinite(number) ? Math.trunc(number) : 0;
}
