// Templates of the schedule archetype.
import {
  buildPreviewItemRows,
  chips,
  itemAvatar,
  primary,
  secondary,
  stats,
  titleBar,
} from '../blocks/content-blocks.ts';
import {
  badge,
  card,
  cluster,
  column,
  fitRow,
  ghostButton,
  grid,
  muted,
  type Nodes,
  plainSection,
  previewNode,
  splitRow,
  spread,
  text,
  twoLines,
  withDividers,
} from '../blocks/nodes.ts';
import {
  type Content,
  cycle,
  distinctTags,
  type Item,
  joinParts,
  splitLeadingTime,
  TIME_SLOTS,
  table,
  tagIndex,
  truncateByWidth,
  weekdayLabels,
} from '../blocks/sample-data.ts';
import type { Templates } from './template.ts';

/** A Matrix cell: `k` selects its colour, `t` is its text. */
interface Cell {
  /**
   * The week grid uses 'h' for the header, 't' for times, 'a' and 'b' for bookings, 'x' for shaded
   * and 'f' for free cells. The month uses 's' for the selected day, 'b' for busy, 'd' for other
   * days and 'o' for cells outside the month, so 'b' depends on the grid.
   */
  readonly k: string;
  readonly t: string;
}

/** [slot, day] of each item in the week grid, unless its detail names a time. */
const DEFAULT_CELLS = [
  [0, 0],
  [1, 2],
  [3, 1],
  [2, 4],
  [4, 3],
  [5, 5],
] as const;
/**
 * Keys are "slot,day", both from 0, in the same format as the booking keys in `weekGrid`. A
 * booking on the same key takes precedence over the shading.
 */
const SHADED_CELLS = ['0,3', '1,0', '2,2', '3,4', '4,1', '5,2', '1,5'];
const BUSY_DAYS = [3, 8, 9, 15, 22, 24, 29];
/**
 * `monthCell` tests this day before the busy ones, so it would stay selected even if it were
 * listed there too.
 */
const SELECTED_DAY = 17;

/**
 * Built on the theme's primary colour variable, so the calendars follow the palette; only the
 * opacity differs, as in 0.28 against 0.5 for the two booking colours.
 */
const tint = (alpha: number) => `hsl(var(--primary) / ${alpha})`;

/**
 * Extra actions stand between the arrows and the primary button.
 */
const calendarBar = (content: Content, ...actions: Nodes[]) =>
  titleBar(content, ghostButton('‹'), ghostButton('›'), actions, primary(content, 'sm'));

/**
 * `source` is the template string that `provide` returns, not the grid itself. The two field names
 * must match the keys of `Cell`. When `square` is omitted, `previewNode` leaves the prop out.
 */
const calendar = (source: string, colors: Record<string, string>, square?: true) =>
  previewNode('Matrix', {
    source,
    valueField: 'k',
    labelField: 't',
    showValues: true,
    colorMode: 'categorical',
    colors,
    square,
    gap: 'sm',
  });

/** The index of the time slot that the item's detail starts with, or -1. */
const slotOf = (item: Item): number => TIME_SLOTS.indexOf(splitLeadingTime(item.detail).time ?? '');

/**
 * The result is a header row with a blank corner, then one row per time slot that starts with its
 * time. Each row is therefore one cell longer than the list of days.
 */
function weekGrid(content: Content): Cell[][] {
  // Every item has a day of its own, so two never compete for a cell.
  const booked = new Map(
    content.items.map((item, index) => {
      const [defaultSlot, day] = cycle(DEFAULT_CELLS, index);
      // The day always comes from the default cell; a recognised time replaces only the slot. The
      // second item defaults to "1,2", but if its detail starts with the time at index 4 it goes
      // to "4,2".
      const slot = slotOf(item);
      return [`${slot >= 0 ? slot : defaultSlot},${day}`, item];
    }),
  );
  const cell = (key: string): Cell => {
    const item = booked.get(key);
    // The parity of the tag's index picks one of two colours, so items with the same tag look
    // alike.
    if (item) return { k: tagIndex(content, item) % 2 ? 'b' : 'a', t: truncateByWidth(item.title, 14) };
    return { k: SHADED_CELLS.includes(key) ? 'x' : 'f', t: '' };
  };
  const days = weekdayLabels(content);
  return [
    ['', ...days].map(t => ({ k: 'h', t })),
    ...TIME_SLOTS.map((time, slot) => [{ k: 't', t: time }, ...days.map((_, day) => cell(`${slot},${day}`))]),
  ];
}

function monthCell(row: number, column: number): Cell {
  // The offset puts day 1 in the third column of the first row: 7 * 0 + 2 - 1 = 1. Row 2, column 4
  // gives 17, the selected day, and row 4, column 3 gives 30; the cells around this range stay
  // blank.
  const day = 7 * row + column - 1;
  if (day < 1 || day > 30) return { k: 'o', t: '' };
  if (day === SELECTED_DAY) return { k: 's', t: String(day) };
  return { k: BUSY_DAYS.includes(day) ? 'b' : 'd', t: String(day) };
}

function dayTimeline(content: Content): Nodes {
  const booked = content.items.slice(0, 4).map((item, index) => {
    // The default applies only when the detail has no leading time. A third item without one takes
    // the slot at index 3.
    const { time = cycle(TIME_SLOTS, cycle([0, 2, 3, 5], index)), rest } = splitLeadingTime(item.detail);
    return { time, row: spread(fitRow({ gap: 'md' }, muted(time), twoLines(item.title, rest)), badge(item.tag)) };
  });
  // At most two unbooked slots are offered, each with the primary action as its button.
  const free = TIME_SLOTS.filter(time => !booked.some(entry => entry.time === time))
    .slice(0, 2)
    .map(time => ({ time, row: spread(muted(time), ghostButton(content.primaryAction)) }));
  // Times are compared as text, so they need the same padding to sort by the clock. Rows with
  // equal times keep their order.
  return withDividers([...booked, ...free].sort((a, b) => a.time.localeCompare(b.time)).map(entry => entry.row));
}

/**
 * Lanes are the first four tags, or three numbered resources when there are fewer than two
 * distinct tags. Each lane maps a time to one item, over the first five slots.
 */
function resourceBoard(content: Content): Nodes {
  const tags = distinctTags(content);
  const isByTag = tags.length >= 2;
  const slots = TIME_SLOTS.slice(0, 5);
  const resources = (isByTag ? tags.slice(0, 4) : ['1', '2', '3']).map(name => ({
    name,
    bookings: new Map<string, Item>(),
  }));

  for (const [index, item] of content.items.entries()) {
    // Tags past the last lane share it: index 5 with four lanes becomes 3. Without tags, items are
    // dealt out in turn.
    const resource = isByTag ? Math.min(tagIndex(content, item), resources.length - 1) : index % resources.length;
    const named = slotOf(item);
    // A named time counts only if it is among the slots shown. Otherwise the start is staggered by
    // lane and round: item 4 of three lanes is in lane 1, round 1, so it starts at 1 + 1 * 2 = 3.
    const start = named >= 0 && named < slots.length ? named : resource + Math.floor(index / resources.length) * 2;
    const { bookings } = cycle(resources, resource);
    // Tries every slot of the lane from the start onwards; the sum can pass the end of the list,
    // hence `cycle`. If the lane is full, no time is found and the item is not placed.
    const time = slots.map((_, offset) => cycle(slots, start + offset)).find(time => !bookings.has(time));
    if (time) bookings.set(time, item);
  }

  // The card shows the slot's time, not the one in the detail, because the item may have been
  // moved to a free slot.
  const slotNode = (time: string, item: Item | undefined) =>
    item
      ? card({
          tone: 'primary',
          title: item.title,
          description: joinParts(' · ', time, splitLeadingTime(item.detail).rest),
        })
      : ghostButton(`+ ${time}`);
  const lanes = resources.map(({ name, bookings }, index) =>
    column(
      'sm',
      cluster(itemAvatar(name, index), text(name), badge(String(bookings.size))),
      slots.map(time => slotNode(time, bookings.get(time))),
    ),
  );
  return grid(lanes.length, 'sm', lanes);
}

/**
 * Each grid must go through `provide` first, because the calendar reads it from session state.
 * Cell kinds that the colour map leaves out, such as 'f' and 't', have no colour assigned here.
 */
export const SCHEDULE_TEMPLATES: Templates = {
  'schedule:week': (content, { provide }) => [
    calendarBar(content, secondary(content, 'sm')),
    calendar(provide('week', weekGrid(content)), { h: 'hsl(var(--muted))', a: tint(0.28), b: tint(0.5), x: tint(0.1) }),
    plainSection(content.listTitle, buildPreviewItemRows(content, 3)),
  ],
  'schedule:day': (content, { provide }) => {
    const month = calendar(provide('month', table(5, 7, monthCell)), { s: tint(0.6), b: tint(0.18) }, true);
    return [
      calendarBar(content),
      splitRow(
        [3, 1],
        'md',
        card({ title: content.listTitle }, dayTimeline(content)),
        column('md', month, stats(content).slice(0, 2)),
      ),
    ];
  },
  'schedule:resources': content => [
    calendarBar(content),
    chips(weekdayLabels(content).slice(0, 5)),
    resourceBoard(content),
  ],
};
