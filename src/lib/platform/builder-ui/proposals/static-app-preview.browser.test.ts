/*
 * Browser tests that mount the static preview of an app spec in a real page and judge it by the
 * text it renders. The tests share one page, opened with its clock stopped before the first of
 * them and closed after the last. Each goes through the same helper, which mounts a preview, moves
 * the clock on and returns the text of the root element, so a test differs only in the props it
 * gives.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { appSpec } from '#test/support/data/platform-data.ts';
import type { BuilderWindow } from '#test/support/pages/builder-stage.ts';
import { openTestPage, stopClock, type TestPage } from '#test/support/pages/page.ts';

declare const window: BuilderWindow;

let opened: TestPage;
beforeAll(async () => {
  opened = await openTestPage('builder-page');
  await stopClock(opened.page);
});
afterAll(() => opened.close());

/**
 * The props are passed into the browser by `evaluate`, so they must be plain serializable data.
 */
async function textOf(props: object): Promise<string> {
  await opened.page.evaluate(props => {
    // Drops the preview of the previous call. A preview creates its store once per mount, so
    // without this the next spec would run on the state of the last one.
    window.tested.render(null);
    window.tested.render(window.tested.staticPreview(props as never));
  }, props);
  // Five seconds pass on the stopped clock, which is time for five ticks of a 1000 ms timer if one
  // were running.
  await opened.page.clock.runFor(5000);
  return opened.page.locator('#root').innerText();
}

test('a static preview shows sample rows, and runs no mount action, timer or fetch', async () => {
  const requests: string[] = [];
  opened.page.on('request', request => requests.push(request.url()));
  const run = [{ type: 'state.set', target: 'ran', value: 'yes' }];
  const content =
    '{{ collection.tasks.count() }} {{ collection.other.count() }} {{ queryState.total.loading }} {{ state.ran }}';
  const spec = appSpec({
    data: { collections: { tasks: { schema: {} } }, queries: { total: { operation: 'platform.members.me' } } },
    session: { initialState: { ran: 'no' }, onCreate: run },
    pages: {
      main: {
        type: 'Page',
        onMount: run,
        children: [
          { type: 'Tick', intervalMs: 1000, onTick: run },
          { type: 'Text', content },
        ],
      },
    },
  });
  // Two sample rows for `tasks`, none for `other`, a query that stays loading, and `ran` still
  // "no" because none of the three `run` lists has set it.
  expect(await textOf({ spec, collectionRows: { tasks: [{}, {}] } })).toBe('2 0 true no');
  expect(requests).toEqual([]);
});

test('it shows the first page that the viewer may see', async () => {
  const page = (content: string) => ({ type: 'Page', children: [{ type: 'Text', content }] });
  const spec = appSpec({
    pages: { admin: page('Admin'), home: page('Home') },
    access: { roles: [], pages: { admin: 'owner' } },
  });
  // Without a viewer the page rules don't apply, so the first key wins. The guest isn't the owner,
  // so `admin` is passed over for `home`.
  expect(await textOf({ spec })).toBe('Admin');
  expect(await textOf({ spec, viewer: { kind: 'guest', isOwner: false, roles: [] } })).toBe('Home');
  expect(await textOf({ spec: { ...spec, pages: {} } })).toBe('No pages.');
});

test('it sketches a simple chart to scale, and leaves the others to the chart library', async () => {
  const render = (...values: number[]) =>
    textOf({
      spec: appSpec({
        session: { initialState: { points: values.map(y => ({ x: 'Day', y })) } },
        pages: { main: { type: 'Page', children: [{ type: 'Chart', variant: 'bar', source: '{{ state.points }}' }] } },
      }),
    });
  const library = opened.page.locator('.recharts-wrapper');
  // Five axis labels, then one label per bar. The axis ends at 100, so the values 25 and 87 must
  // fill 25% and 87% of their parent's height.
  expect((await render(25, 87)).split(/\s+/)).toEqual(['100', '75', '50', '25', '0', 'Day', 'Day']);
  const barHeights = await opened.page
    .locator('[style*="--chart-1"][style*=height]')
    .evaluateAll(bars =>
      bars.map(bar => Math.round((100 * bar.clientHeight) / (bar.parentElement?.clientHeight ?? 0))),
    );
  expect([barHeights, await library.count()]).toEqual([[25, 87], 0]);

  // A negative value is enough to make the chart no simple one, and the library's wrapper must
  // then appear.
  await render(25, -5);
  await library.waitFor();
});
