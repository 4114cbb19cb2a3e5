import type { ReactNode } from 'react';
import { useTranslations } from 'use-intl';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { clamp } from '#base/clamp.ts';

const TONES = { default: 'bg-primary', success: 'bg-success', warning: 'bg-warning', destructive: 'bg-destructive' };

export function ProgressComponent({ node, interpolate }: ComponentRendererProps<'Progress'>): ReactNode {
  const { variant = 'default', label } = node;
  const t = useTranslations('runtime.progress');
  const max = node.max !== undefined && node.max > 0 ? node.max : 100;
  const value = Number(typeof node.value === 'string' ? interpolate(node.value) : node.value);
  const determinate = Number.isFinite(value);
  const percent = clamp((value * 100) / max, 0, 100);
  return (
    <div className="flex w-fill flex-col gap-1.5">
      {(label || determinate) && (
        <div className="flex items-end justify-between gap-3 text-muted-foreground text-xs">
          <span className="min-w-0">{interpolate(label)}</span>
          {determinate && <span className="shrink-0 tabular-nums">{Math.round(percent)}%</span>}
        </div>
      )}
      <div
        role="progressbar"
        aria-label={interpolate(label) || t('unlabelled')}
        aria-valuenow={determinate ? Math.round(value) : undefined}
        aria-valuemin={0}
        aria-valuemax={max}
        className="h-[0.5rem] overflow-hidden rounded-full bg-foreground/10"
      >
        <div
          style={determinate ? { width: `${percent}%` } : undefined}
          className={`h-full rounded-[inherit] ${TONES[variant]} ${determinate ? 'transition-[width] duration-300' : 'w-1/3 animate-pulse'}`}
        />
      </div>
    </div>
  );
}
