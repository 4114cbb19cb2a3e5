// Lists of 5,000 rows against lists of 50, in the real host.
import { readFileSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { RunningHost } from '#test/support/host/running-host.ts';
import { openDisplay } from '#test/support/host/virtual-display.ts';
import { type Figure, median } from './support/measure.ts';

/**
 * Each limit is a ratio of the long list's cost to the short list's. The keys also name the
 * figures and form the type below, so a new key must get a value in `measureApp`.
 */
const LIMITS = {
  open: 2.5,
  'unrelated key': 2,
  'filter key': 3,
  'clearing the filter': 4,
  "a row's operation": 6,
  "browser's memory": 1.5,
  'unrelated key after scrolling 1,000 rows': 2.5,
  "a row's operation after scrolling": 6,
};
type Costs = Record<keyof typeof LIMITS, number>;

const ROUNDS = 9;
/** Two frames. Shorter times differ only by where in a frame the input arrives. */
const MIN_MS = 33;

const source = '{{ collection.rows.filter(this.name.includes(state.filter)) }}';
/**
 * Adds a like to the row it is used in. That changes the sum in the page's heading, by which
 * `timeToPaint` notices the effect.
 */
const like = [
  {
    type: 'operation.call',
    operation: 'platform.db.increment',
    params: { collection: 'rows', where: { _id: '{{ this._id }}' }, field: 'likes' },
  },
];
const card = {
  type: 'Card',
  title: '{{ this.name }}',
  children: [
    { type: 'Text', content: '{{ this.likes }} likes' },
    { type: 'Button', label: 'Like', onClick: like },
  ],
};
const LISTS = [
  { type: 'List', source, children: [card] },
  { type: 'SourceList', source, countField: 'likes', bindTo: 'selected', onSelect: like },
];
/** One in each row of either list. */
const ROW_BUTTON = '.kivo-list-item button, .kivo-source-row';

const appWith = (list: object, rowCount: number) => ({
  version: '0.1',
  meta: { id: 'rows', name: 'Rows', target: 'rarezaz' },
  data: {
    collections: {
      rows: {
        schema: { name: 'string', likes: 'number' },
        seed: Array.from({ length: rowCount }, (_, n) => ({ name: `Row ${n}`, likes: 0 })),
      },
    },
  },
  session: { mode: 'single', initialState: { filter: '' } },
  pages: {
    home: {
      type: 'Page',
      children: [
        // Changes with every measured step, in the same commit as the list.
        { type: 'Heading', content: "{{ state.note }}/{{ state.filter }}/{{ collection.rows.sum('likes') }}" },
        { type: 'TextInput', label: 'Note', bindTo: 'note' },
        { type: 'TextInput', label: 'Filter', bindTo: 'filter' },
        list,
      ],
    },
  },
});

export default async function bench(): Promise<Figure[]> {
  const display = await openDisplay();
  const figures: Figure[] = [];
  try {
    for (const list of LISTS) {
      // Each size gets a host of its own, so neither the memory nor the data of one weighs on the
      // other.
      const few = await measureApp(list, 50, display.name);
      const many = await measureApp(list, 5000, display.name);
      for (const [what, limit] of Object.entries(LIMITS) as [keyof Costs, number][]) {
        const name = `${list.type}: ${what}, ${Math.round(many[what])} against ${Math.round(few[what])}`;
        figures.push({ name, measured: many[what] / few[what], limit, unit: 'times' });
      }
    }
  } finally {
    display.close();
  }
  return figures;
}

async function measureApp(list: object, rowCount: number, display: string): Promise<Costs> {
  const host = new RunningHost({ DISPLAY: display });
  try {
    await host.start();
    let page = await host.openApp(appWith(list, rowCount));
    const opens: number[] = [];
    // The page from the installation is closed unmeasured. The five timed openings then all start
    // from an installed app.
    while (opens.length < 5) {
      await page.waitForLoadState();
      await page.close();
      const start = performance.now();
      page = await host.openInstalledApp('rows');
      // No other row's name contains that of the last row, such as "Row 49" among 50.
      await page.waitForFunction(lastRow => document.body?.textContent.includes(lastRow), `Row ${rowCount - 1}`);
      // A timer set inside a frame callback runs after that frame has been rendered.
      await page.evaluate(() => new Promise(painted => requestAnimationFrame(() => setTimeout(painted))));
      opens.push(performance.now() - start);
    }

    // The properties are evaluated in this order. Opening times are already taken, and memory is
    // read before scrolling renders more rows.
    const beforeScrolling = {
      open: Math.min(...opens),
      'unrelated key': await timeUnrelatedKey(page),
      ...(await timeFilter(page)),
      "a row's operation": await timeOperation(page, 0),
      "browser's memory": host.browserProcesses().reduce((sum, pid) => sum + proportionalMegabytes(pid), 0),
    };
    // For 5,000 rows this is index 999, and for 50 rows it is 49.
    const lastRow = Math.min(rowCount, 1000) - 1;
    await scrollThrough(page, lastRow);
    return {
      ...beforeScrolling,
      "a row's operation after scrolling": await timeOperation(page, lastRow),
      'unrelated key after scrolling 1,000 rows': await timeUnrelatedKey(page),
    };
  } finally {
    await host.remove();
  }
}

async function timeUnrelatedKey(page: Page): Promise<number> {
  await page.getByLabel('Note').focus();
  return median(await repeat(() => timeToPaint(page, () => page.keyboard.press('a'))));
}

/** "77" leaves rows from all over the list, which then lie scattered among the spacers. */
async function timeFilter(page: Page) {
  await page.getByLabel('Filter').focus();
  const press = (key: string) => timeToPaint(page, () => page.keyboard.press(key));
  const rounds = await repeat(async () => {
    // The slower of the two keys counts. In the short list, the first 7 leaves five rows and the
    // second leaves none.
    const key = Math.max(await press('7'), await press('7'));
    // Selecting all lets one Backspace empty the field, so the next round starts unfiltered.
    await page.keyboard.press('Control+a');
    return { key, clear: await press('Backspace') };
  });
  return {
    'filter key': median(rounds.map(({ key }) => key)),
    'clearing the filter': median(rounds.map(({ clear }) => clear)),
  };
}

async function timeOperation(page: Page, row: number): Promise<number> {
  // Focusing is done once, ahead of the clock, and Enter then activates the same row in each
  // round.
  await page.locator(ROW_BUTTON).nth(row).focus();
  return Math.min(...(await repeat(() => timeToPaint(page, () => page.keyboard.press('Enter')))));
}

/** Scrolls down spacer by spacer, until every row up to `lastRow` is rendered. */
async function scrollThrough(page: Page, lastRow: number): Promise<void> {
  // The function is polled until it returns true, so each scroll leaves time for rows to render
  // before the next look.
  await page.waitForFunction(lastRow => {
    const spacer = document.querySelector('[data-batch-spacer]');
    // A spacer at index 1,000 has 1,000 elements before it, so rows 0 to 999 are there. Without a
    // spacer, nothing is left to render.
    if (!spacer?.parentElement || [...spacer.parentElement.children].indexOf(spacer) > lastRow) return true;
    spacer.scrollIntoView();
    return false;
  }, lastRow);
}

/** Milliseconds from the key press until the frame that shows its effect has been rendered. */
async function timeToPaint(page: Page, press: () => Promise<void>): Promise<number> {
  // The promise is wrapped in an object because a bare one would be awaited here, before the key
  // is pressed, and would never resolve.
  const timing = await page.evaluateHandle(() => ({
    ms: new Promise<number>(resolve => {
      const heading = document.querySelector('.kivo-heading');
      const before = heading?.textContent;
      const awaitChange = (start: number) =>
        requestAnimationFrame(() => {
          // Looks again in each frame until the heading's text differs from the one before the key
          // press.
          if (heading?.textContent === before) awaitChange(start);
          else setTimeout(() => resolve(performance.now() - start));
        });
      // The event's timestamp shares its origin with `performance.now()`, so the measured time
      // includes any delay before the handlers run. Capturing on the window sees the key ahead of
      // the page's own elements.
      window.addEventListener('keydown', ({ timeStamp }) => awaitChange(timeStamp), { once: true, capture: true });
    }),
  }));
  await press();
  // Times of 12 ms and 20 ms both become 33 ms, which gives a ratio of 1.
  return Math.max(MIN_MS, await timing.evaluate(({ ms }) => ms));
}

async function repeat<Result>(run: () => Promise<Result>): Promise<Result[]> {
  const results: Result[] = [];
  // The runs follow one another, since they share a page and its focus.
  while (results.length < ROUNDS) results.push(await run());
  return results;
}

/** PSS divides shared pages among the processes, so that their sum counts each page once. */
const proportionalMegabytes = (pid: number): number =>
  Number(/^Pss:\s+(\d+)/m.exec(readFileSync(`/proc/${pid}/smaps_rollup`, 'utf8'))?.[1] ?? 0) / 1024;
