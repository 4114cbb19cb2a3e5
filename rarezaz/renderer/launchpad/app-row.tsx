import { ChevronRight, CircleArrowUp, Globe, type LucideIcon, Monitor, TriangleAlert } from 'lucide-react';
import { memo, type ReactNode, useEffect, useRef } from 'react';
import { useTranslations } from 'use-intl';
import type { SetPosition } from '#app-renderer/widgets/batched-items.tsx';
import { StatusDot, StatusText, type StatusTone } from '#platform/ui-kit/controls/status.tsx';
import { AppIcon } from '#platform/ui-kit/icons/app-icon.tsx';
import { mergeClassNames } from '#platform/ui-kit/merge-class-names.ts';
import { Age } from './age.tsx';
import { isDesktop, type LauncherRow, rowStatus } from './launcher-rows.ts';

interface LauncherAppRowProps extends Partial<SetPosition> {
  readonly row: LauncherRow;
  readonly open: boolean;
  readonly onToggle: (appId: string) => void;
  /** The panel of an open row. */
  readonly children: ReactNode;
}

/** One app's summary line, which opens its panel. */
export const LauncherAppRow = memo(({ row, open, onToggle, children, ...position }: LauncherAppRowProps) => {
  const t = useTranslations('rarezaz.launcher');
  const { id, name, description, updatedAt } = row;
  const item = useRef<HTMLLIElement>(null);
  useEffect(() => {
    if (open) item.current?.scrollIntoView({ block: 'nearest' });
  }, [open]);

  const TargetIcon = isDesktop(row) ? Monitor : Globe;
  return (
    <li
      ref={item}
      {...position}
      className={mergeClassNames(
        'scroll-my-4 border-t first:rounded-t-[15px] first:border-t-0 last:rounded-b-[15px]',
        open ? 'bg-shell-bg/50 shadow-[inset_2px_0_hsl(var(--shell-accent))]' : 'hover:bg-shell-bg/50',
      )}
    >
      <button
        type="button"
        aria-expanded={open}
        onClick={() => onToggle(id)}
        className="flex min-h-14 w-full items-center gap-3 rounded-[15px] px-4 py-2 text-left focus-visible:-outline-offset-2"
      >
        <AppIcon
          name={name}
          className={mergeClassNames('size-7', !open && 'bg-shell-fg/6 text-shell-muted')}
          rounded="rounded-lg"
          textClassName="text-[12.5px]"
        />
        {/* Wraps rather than squeeze the name. */}
        <span className="flex min-w-0 flex-1 flex-wrap items-center gap-x-3">
          <span className="min-w-0 flex-1 basis-40">
            <span className="flex items-center gap-1.5">
              <span className="truncate font-semibold text-[13.5px]">{name}</span>
              <TargetIcon
                size={12}
                role="img"
                aria-label={t(isDesktop(row) ? 'targetRarezaz' : 'targetWeb')}
                className="shrink-0 text-shell-faint"
              />
            </span>
            {description && <span className="block truncate text-[12px] text-shell-muted">{description}</span>}
          </span>
          <span className="flex min-w-0 items-center gap-3">
            <RowStatus row={row} />
            <Age since={updatedAt} className="min-w-14 @xl:min-w-21 text-right" />
          </span>
        </span>
        <ChevronRight
          size={14}
          className={mergeClassNames('shrink-0 text-shell-faint transition-transform', open && 'rotate-90')}
        />
      </button>
      {children}
    </li>
  );
});

type StatusKey = ReturnType<typeof rowStatus>['key'];

const STATUS_STYLES: Readonly<Partial<Record<StatusKey, { readonly tone: StatusTone; readonly Icon?: LucideIcon }>>> = {
  revokedHint: { tone: 'danger' },
  needsHost: { tone: 'warn', Icon: TriangleAlert },
  updateNeedsHost: { tone: 'warn', Icon: TriangleAlert },
  'status.updateAvailable': { tone: 'accent', Icon: CircleArrowUp },
};

function RowStatus({ row }: { readonly row: LauncherRow }): ReactNode {
  const t = useTranslations('rarezaz.launcher');
  const { key, version = '' } = rowStatus(row);
  if (key === 'status.running') {
    return (
      <StatusDot tone="ok" size={6} className="shrink-0 text-shell-fg/85">
        {t(key)}
      </StatusDot>
    );
  }
  const { tone, Icon } = STATUS_STYLES[key] ?? {};
  return (
    <StatusText tone={tone} className="flex max-w-60 items-center gap-1 text-right">
      {Icon && <Icon size={12} className="shrink-0" />}
      {t(key, { version })}
    </StatusText>
  );
}
