/*
 * Offers the emojis of one category at a time in a popover, with a row of tabs to change the
 * category. Choosing a tab only changes the local state; picking an emoji calls `onPick` and
 * leaves it to the caller to close the popover. Each category keeps its emojis in one string
 * separated by spaces, which is split as the grid is drawn.
 */
import { type ReactNode, useState } from 'react';
import { useTranslations } from 'use-intl';
import { useDismissOnOutside } from '#platform/ui-kit/hooks/use-dismiss-on-outside.ts';
import { mergeClassNames } from '#platform/ui-kit/merge-class-names.ts';
import { moveChoice } from '#platform/ui-kit/move-choice.ts';
import { type EmojiCategory, emojiCategories } from './emoji-categories.ts';

export interface EmojiPickerProps {
  /**
   * Gets the emoji as it stands in the list, including a variation selector if it has one.
   */
  readonly onPick: (emoji: string) => void;
  /** Called on Escape and on a `mousedown` outside. */
  readonly onClose: () => void;
}

/**
 * Shared by the tabs and the emoji cells, so both grids have cells of the same height and hover
 * colour.
 */
const CELL_CLASSES = 'grid h-8 place-items-center rounded-lg -outline-offset-2 hover:bg-shell-subtle';

/** A popover below its positioned parent. */
export function EmojiPicker({ onPick, onClose }: EmojiPickerProps): ReactNode {
  const t = useTranslations('console.detail.icon');
  // Holds the category object itself, so the tabs find the active one by identity. Only that tab
  // has `tabIndex` 0, which makes the row a single stop for the Tab key; `moveChoice` handles the
  // keys within it.
  const [active, setActive] = useState<EmojiCategory>(emojiCategories[0]);
  // The returned ref marks what counts as inside, so it must sit on the outermost element of the
  // popover.
  const popover = useDismissOnOutside<HTMLDivElement>(true, onClose);
  return (
    <div
      ref={popover}
      role="dialog"
      aria-label={t('pickEmoji')}
      className="host-shadow-pop absolute top-full z-50 mt-1.5 w-[280px] rounded-xl border bg-shell-surface p-1.5 sm:right-0"
    >
      <div role="tablist" onKeyDown={moveChoice} className="mb-1.5 grid grid-cols-9 border-b pb-1.5 text-[15px]">
        {emojiCategories.map(category => (
          <button
            key={category.key}
            type="button"
            role="tab"
            aria-label={category.key}
            aria-selected={category === active}
            tabIndex={category === active ? 0 : -1}
            onClick={() => setActive(category)}
            className={mergeClassNames(CELL_CLASSES, category === active && 'bg-shell-border')}
          >
            {category.tab}
          </button>
        ))}
      </div>
      {/* Keyed, so that the scroll position resets with the category. */}
      <div
        key={active.key}
        role="tabpanel"
        aria-label={active.key}
        className="grid max-h-[200px] grid-cols-8 overflow-y-auto text-[19px] [scrollbar-width:thin]"
      >
        {active.emojis.split(' ').map((emoji, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the list is fixed, and an emoji may be listed twice
          <button key={index} type="button" onClick={() => onPick(emoji)} className={CELL_CLASSES}>
            {emoji}
          </button>
        ))}
      </div>
    </div>
  );
}
