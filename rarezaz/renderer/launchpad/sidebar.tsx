/*
 * Renders the launchpad's side navigation: the filters with their counts, shortcuts to a few cloud
 * apps, and a button that installs a package. It keeps no state: the chosen filter comes in as a
 * prop and a click goes out through `onFilter`, while the other clicks call `actions`. The counts
 * are worked out again on each render, by running the predicates in `FILTERS` over the rows.
 */
import { CircleArrowUp, CirclePlay, Globe, LayoutGrid, type LucideIcon, Monitor, PackagePlus } from 'lucide-react';
import type { ReactNode } from 'react';
import { useTranslations } from 'use-intl';
import { PanelCaption, ShellNavItem } from '#platform/ui-kit/controls/shell-parts.tsx';
import { AppIcon } from '#platform/ui-kit/icons/app-icon.tsx';
import { mergeClassNames } from '#platform/ui-kit/merge-class-names.ts';
import type { ListedCloudApp } from '#rarezaz/shared/cloud.ts';
import { Age } from './age.tsx';
import { FILTERS, type LauncherFilter, type LauncherRow, newestFirst } from './launcher-rows.ts';
import type { LauncherActions } from './use-launcher-actions.ts';

interface SidebarProps {
  /**
   * The counts come from these rows, so pass the list before filtering. Otherwise the other
   * filters would count only what the chosen one lets through.
   */
  readonly rows: readonly LauncherRow[];
  /**
   * Feeds the shortcuts only, not the counts. Any order will do, since the component sorts its own
   * copy.
   */
  readonly cloudApps: readonly ListedCloudApp[];
  readonly filter: LauncherFilter;
  readonly onFilter: (filter: LauncherFilter) => void;
  readonly actions: LauncherActions;
}

const MAX_CONTINUE_BUILDING = 3;

/** `highlight` styles a count above zero. */
const FILTER_STYLES: Readonly<Record<LauncherFilter, { readonly Icon: LucideIcon; readonly highlight?: string }>> = {
  all: { Icon: LayoutGrid },
  rarezaz: { Icon: Monitor },
  web: { Icon: Globe },
  running: { Icon: CirclePlay, highlight: 'font-semibold text-shell-ok' },
  updates: { Icon: CircleArrowUp, highlight: 'font-semibold text-shell-accent-text' },
};

export function Sidebar({ rows, cloudApps, filter, onFilter, actions }: SidebarProps): ReactNode {
  const t = useTranslations('rarezaz.launcher');
  // Sorting has to come before the cut: with five apps, slicing first would drop two by their
  // position in the list. `toSorted` returns a new array, so the prop stays as it was.
  const recent = cloudApps.toSorted(newestFirst).slice(0, MAX_CONTINUE_BUILDING);
  return (
    <nav className="flex w-[min(216px,34%)] shrink-0 flex-col border-r">
      <div className="flex min-h-0 flex-1 flex-col gap-0.5 overflow-y-auto p-2.5 [scrollbar-width:thin]">
        {(Object.keys(FILTERS) as LauncherFilter[]).map(f => (
          <LauncherFilterItem key={f} f={f} count={rows.filter(FILTERS[f]).length} active={filter} onPick={onFilter} />
        ))}
        {recent.length > 0 && <PanelCaption className="mt-5 mb-1 px-2.5">{t('continueBuilding')}</PanelCaption>}
        {recent.map(app => (
          <ContinueBuildingItem key={app.id} app={app} onOpen={() => actions.build(app.id)} />
        ))}
      </div>
      <div className="border-t p-2.5">
        <ShellNavItem icon={<PackagePlus size={14} />} onClick={() => actions.installPackage()}>
          {t('installPackage')}
        </ShellNavItem>
      </div>
    </nav>
  );
}

interface LauncherFilterItemProps {
  readonly f: LauncherFilter;
  readonly count: number;
  /**
   * The filter chosen in the whole sidebar, not a flag: the item compares it with its own `f`.
   */
  readonly active: LauncherFilter;
  readonly onPick: (filter: LauncherFilter) => void;
}

function LauncherFilterItem({ f, count, active, onPick }: LauncherFilterItemProps): ReactNode {
  // The filter's key doubles as its message key, so a new filter needs a text in this namespace as
  // well as an entry in `FILTER_STYLES`.
  const t = useTranslations('rarezaz.launcher.filters');
  const { Icon, highlight } = FILTER_STYLES[f];
  return (
    <ShellNavItem
      active={f === active}
      onClick={() => onPick(f)}
      icon={<Icon size={14} />}
      trailing={
        <span className={mergeClassNames('block min-w-[18px] text-center tabular-nums', count > 0 && highlight)}>
          {count}
        </span>
      }
    >
      {t(f)}
    </ShellNavItem>
  );
}

function ContinueBuildingItem({
  app,
  onOpen,
}: {
  readonly app: ListedCloudApp;
  readonly onOpen: () => void;
}): ReactNode {
  const t = useTranslations('rarezaz.launcher');
  // `||` rather than `??`, so that an empty name gets the placeholder too. The icon receives the
  // same text as the label.
  const name = app.name || t('untitled');
  return (
    <button
      type="button"
      onClick={onOpen}
      className="flex w-full items-center gap-[7px] rounded-[9px] px-2 py-1.5 text-left hover:bg-shell-subtle"
    >
      <AppIcon name={name} className="size-[18px]" rounded="rounded-[5px]" textClassName="text-[9.5px]" />
      <span className="min-w-0 flex-1 leading-snug">
        <span className="block truncate text-[12px]">{name}</span>
        <Age since={app.updatedAt} className="block text-[10.5px]" />
      </span>
    </button>
  );
}
