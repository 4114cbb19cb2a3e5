// Table, Canvas and lazy loading, in the real host with the production build.
import type { Locator, Page } from 'playwright-core';
import type { ComponentNode } from '#platform/dsl/components/node.ts';
import { increment } from '#test/documents/actions.ts';
import { CloudService } from '#test/fakes/cloud-service.ts';
import { RunningHost } from '#test/support/host/running-host.ts';
import { loadedLibraries } from '#test/support/pages/loaded-libraries.ts';
import { type Bench, type Figure, medianOf } from './support/measure.ts';

const appOf = (id: string, children: ComponentNode[], more: object) => ({
  version: '0.1',
  meta: { id, name: id, target: 'rarezaz' },
  pages: { home: { type: 'Page', children } },
  ...more,
});

/**
 * The seed is a permutation: 7919 shares no factor with 100 or 10,000, so each total occurs once.
 * With 100 rows, n = 1 gives 19 and n = 2 gives 38. The returned page already shows the row count.
 */
async function openTable(host: RunningHost, count: number): Promise<Page> {
  // Shuffled, since sorting rows that are already in order takes far fewer comparisons.
  const seed = Array.from({ length: count }, (_, n) => (n * 7919) % count).map(n => ({
    name: `Order ${n % 97}-${n} of batch ${n % 13}`,
    total: n,
  }));
  // Both table sizes show 25 rows a page, so a difference in time comes from handling the whole
  // data and not from drawing more cells.
  const table = {
    type: 'Table',
    source: '{{ collection.orders }}',
    columns: [{ field: 'name' }, { field: 'total' }],
    pageSize: 25,
    selection: { bindTo: 'picked' },
    rowActions: [{ label: 'Open', onClick: increment('opened') }],
  };
  const data = { collections: { orders: { schema: { name: 'string', total: 'number' }, seed } } };
  const page = await host.openApp(appOf(`table-${count}`, [{ type: 'TextInput', bindTo: 'note' }, table], { data }));
  await page.getByText(`· ${count} rows`).waitFor();
  return page;
}

/** Clicks a button or types into a field, and returns the milliseconds until render and layout are done. */
const timeUse = (control: Locator): Promise<number> =>
  control.evaluate(async (element: HTMLElement) => {
    // Focus comes before the clock starts, so it isn't measured, and the text inserted below lands
    // in the focused field.
    element.focus();
    const start = performance.now();
    // The command fires an input event as real typing does, so React sees the change.
    if (element instanceof HTMLInputElement) document.execCommand('insertText', false, 'a');
    else element.click();
    // React renders in a microtask that it has queued by now.
    await new Promise<void>(queueMicrotask);
    // Reading a box forces the browser to lay out the page synchronously, which puts layout inside
    // the measured time. Painting stays outside it.
    document.body.getBoundingClientRect();
    return performance.now() - start;
  });

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });

async function tableFigures(host: RunningHost): Promise<Figure[]> {
  const small = await openTable(host, 100);
  const large = await openTable(host, 10_000);
  // Each round times both pages back to back and divides, so a slow spell of the machine weighs on
  // both sides of the ratio.
  const ratio = (time: (page: Page) => Promise<number>) =>
    medianOf(async () => (await time(large)) / (await time(small)));
  // Prev undoes Next, so each round starts again from the first page.
  const turn = await ratio(async page => (await timeUse(button(page, 'Next'))) + (await timeUse(button(page, 'Prev'))));
  const keystroke = await ratio(page => timeUse(page.getByRole('textbox')));
  const sort = await medianOf(
    async () => {
      // The first sort after a load, before the JIT has warmed up.
      await large.reload();
      await large.getByText('· 10000 rows').waitFor();
      return timeUse(button(large, 'name'));
    },
    { rounds: 7, warmUp: 0 },
  );
  // Neither open app has a chart or a map. With a limit of 0, the runner gives an empty list the
  // ratio 0, while a single library gives Infinity and fails the run.
  const libraries = await loadedLibraries(large);
  await Promise.all([small.close(), large.close()]);
  return [
    { name: 'turn a page of 10,000 rows against 100', measured: turn, limit: 2, unit: 'times' },
    { name: 'unrelated keystroke with 10,000 rows against 100', measured: keystroke, limit: 2, unit: 'times' },
    { name: 'sort 10,000 texts with digits', measured: sort, limit: 100, unit: 'ms' },
    { name: 'chart and map libraries loaded but unused', measured: libraries.length, limit: 0, unit: 'times' },
  ];
}

async function canvasFigure(host: RunningHost): Promise<Figure> {
  // Two scenes in turn, so that every shape moves at every tick.
  const scenes = [0, 1].map(shift =>
    Array.from({ length: 200 }, (_, n) => ({
      kind: 'circle',
      cx: (n % 20) * 5 + shift,
      cy: n / 5,
      r: 2,
      fill: 'teal',
    })),
  );
  // The parity of the frame counter picks the scene. Shape 21, for example, jumps between cx 5 and
  // cx 6 at each tick, while its cy stays 4.2.
  const children = [
    { type: 'Tick', intervalMs: 16, purpose: 'animation', actions: increment('frame') },
    { type: 'Canvas', source: '{{ state.scenes[state.frame % 2] }}', height: 50 },
  ];
  const page = await host.openApp(appOf('canvas', children, { session: { initialState: { scenes, frame: 0 } } }));
  const framesInOneSecond = () =>
    page
      .locator('circle')
      .last()
      .evaluate(async circle => {
        let frames = 0;
        // An observer gets its records in batches, so several attributes changed in one commit
        // count as one frame.
        const observer = new MutationObserver(() => frames++);
        observer.observe(circle, { attributes: true });
        const start = performance.now();
        await new Promise(resolve => setTimeout(resolve, 1000));
        observer.disconnect();
        // The timer may fire late, so the count is scaled by the time that really passed: 60
        // frames in 1,020 ms are 58.8 fps.
        return (frames * 1000) / (performance.now() - start);
      });
  const measured = await medianOf(framesInOneSecond, { rounds: 5, warmUp: 1 });
  return { name: 'canvas of 200 shapes under a 16 ms tick', measured, limit: 55, unit: 'fps', atLeast: true };
}

const bench: Bench = async () => {
  const service = await CloudService.start();
  const host = new RunningHost({ KIVO_CLOUD_URL: service.url });
  try {
    await host.start();
    // The two parts run one after the other, so that the canvas isn't measured while the tables
    // are still busy.
    return [...(await tableFigures(host)), await canvasFigure(host)];
  } finally {
    await host.remove();
    await service.close();
  }
};

export default bench;
