import type { ReactNode } from 'react';
import { moveChoice } from '#platform/ui-kit/move-choice.ts';

interface SmallTabsProps<Tab extends string> {
  /** Labels by tab. */
  readonly tabs: Readonly<Record<Tab, string>>;
  readonly chosen: Tab;
  readonly onChoose: (tab: Tab) => void;
}

/** Compact tabs for a panel header. */
export function SmallTabs<Tab extends string>({ tabs, chosen, onChoose }: SmallTabsProps<Tab>): ReactNode {
  return (
    <div role="tablist" onKeyDown={moveChoice} className="flex gap-0.5">
      {(Object.keys(tabs) as Tab[]).map(tab => (
        <button
          key={tab}
          type="button"
          role="tab"
          aria-selected={tab === chosen}
          tabIndex={tab === chosen ? 0 : -1}
          onClick={() => onChoose(tab)}
          className={`h-6 rounded border px-2 text-[11px] ${tab === chosen ? 'bg-background text-foreground shadow-xs' : 'border-transparent text-muted-foreground hover:text-foreground'}`}
        >
          {tabs[tab]}
        </button>
      ))}
    </div>
  );
}
