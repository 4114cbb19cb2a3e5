import type { ComponentProps, ReactNode } from 'react';
import { useTranslations } from 'use-intl';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { useBinding } from '#app-renderer/context/use-binding.ts';
import { clamp } from '#base/clamp.ts';
import { toNumber } from '#platform/dsl/expression/values.ts';

export function PaginationComponent(props: ComponentRendererProps<'Pagination'>): ReactNode {
  const { totalPages } = props.node;
  const t = useTranslations('runtime.pagination');
  const binding = useBinding(props);
  const current = toPageNumber(binding.value);
  const total = toPageNumber(typeof totalPages === 'number' ? totalPages : props.interpolate(totalPages));
  const goTo = (requested: number) => {
    const page = clamp(requested, 1, total);
    if (page !== current) binding.write(page);
  };
  return (
    <nav aria-label={t('label')} className="flex items-start gap-1 text-sm">
      <PageButton aria-label={t('previousPage')} disabled={current <= 1} onClick={() => goTo(current - 1)}>
        ‹
      </PageButton>
      {/* As wide as its longest list, so that the next button stays under the pointer. */}
      <span
        className="flex flex-wrap items-center gap-1"
        style={{ width: `calc-size(max-content, max(size, ${Math.min(total, 7) * 40 - 4}px))` }}
      >
        {pageWindow(current, total).map((page, index) =>
          page === '…' ? (
            <span
              key={index === 1 ? 'leading gap' : 'trailing gap'}
              className="min-w-[36px] grow text-center text-muted-foreground"
            >
              {page}
            </span>
          ) : (
            <PageButton key={page} aria-current={page === current ? 'page' : undefined} onClick={() => goTo(page)}>
              {page}
            </PageButton>
          ),
        )}
      </span>
      <PageButton aria-label={t('nextPage')} disabled={current >= total} onClick={() => goTo(current + 1)}>
        ›
      </PageButton>
    </nav>
  );
}

function PageButton(props: ComponentProps<'button'>): ReactNode {
  const colors = props['aria-current']
    ? 'border-transparent bg-primary font-medium text-primary-foreground'
    : 'border-border bg-background text-foreground enabled:hover:bg-accent';
  return (
    <button
      {...props}
      type="button"
      className={`min-h-[36px] min-w-[36px] rounded-md border px-2 tabular-nums disabled:opacity-40 ${colors}`}
    />
  );
}

function toPageNumber(value: unknown): number {
  const number = toNumber(value);
  return Number.isFinite(number) && number >= 1 ? Math.trunc(number) : 1;
}

/** The pages that get a button: the first, the last, and the current one with its neighbours. */
function pageWindow(current: number, total: number): (number | '…')[] {
  if (total <= 7) return Array.from({ length: total }, (_, index) => index + 1);
  const near = new Set([current - 1, current, current + 1].filter(page => page > 1 && page < total));
  const gapIf = (skipsPages: boolean) => (skipsPages ? ['…' as const] : []);
  return [1, ...gapIf(current - 1 > 2), ...near, ...gapIf(current + 1 < total - 1), total];
}
