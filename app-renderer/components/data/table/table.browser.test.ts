/*
 * Runs the table in a real browser page and checks what a user sees and what ends up in the app's
 * state. One stage serves all tests, so each first shows its own nodes and initial state, then
 * acts by mouse, keyboard or `stage.setState`. Most use `showTable`, which binds the table to
 * `state.rows`; those that need other components around the table call the stage directly. Checks
 * on the whole state also prove that no other handler has run.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { setState } from '#test/documents/actions.ts';
import { seriousAccessibilityFindings } from '#test/support/pages/accessibility.ts';
import { type AppStage, openAppStage } from '#test/support/pages/app-stage.ts';

let stage: AppStage;
beforeAll(async () => {
  stage = await openAppStage();
});
afterAll(() => stage.close());

/**
 * The names differ in case and need numeric sorting, one price is null, and `late` is missing from
 * the first row, so it gets no column.
 */
const ROWS = [
  { _id: 'a', name: 'item 10', _createdBy: 'ann', 'price.net': 5 },
  { _id: 'b', name: 'Item 9', late: true, 'price.net': 20 },
  { _id: 'c', name: 'item 1', 'price.net': null },
];

async function showTable(props: object, state: object = {}): Promise<void> {
  // `state` comes last, so that a test can replace the default rows.
  await stage.showNodes([{ type: 'Table', source: '{{ state.rows }}', ...props }], { rows: ROWS, ...state });
  // The table's module is loaded on demand, so the table may appear some time after its nodes are
  // shown.
  await stage.page.locator('.kivo-table').waitFor();
}

const button = (name: string) => stage.page.getByRole('button', { name, exact: true });
const rows = () => stage.page.locator('tbody tr:not([aria-hidden])');
/**
 * Gives the name cells in their order on the page. It doesn't wait for changes, so a test that
 * expects a late one has to poll it.
 */
const names = () => rows().getByText(/^item/i).allTextContents();

test('columns come from the first row without its audit fields, and a dotted field is one property', async () => {
  await showTable({});
  expect(await stage.page.locator('th button > :first-child').allTextContents()).toEqual(['_id', 'name', 'price.net']);
  // The null price gives an empty cell.
  expect(await stage.page.locator('td:last-child').allTextContents()).toEqual(['5', '20', '']);
  // A source that is no list counts as one without rows.
  await stage.setState('rows', 'not a list');
  expect(await stage.page.locator('.kivo-page').textContent()).toBe('No data');
});

test('fractions are shown without their rounding error', async () => {
  // As a double, `sum` is 0.30000000000000004, with 17 significant digits. `big` has 17 as well
  // and must keep them, so rounding to one fixed number of digits would fail. The same digits as a
  // text stay as they are.
  const record = { sum: 0.1 + 0.2, stamp: 1735425912.345601, big: 12345678901234567000, text: '0.30000000000000004' };
  await stage.showNodes(
    [
      { type: 'Table', source: '{{ state.rows }}' },
      { type: 'KeyValue', source: '{{ state.rows.first() }}' },
      { type: 'Heading', content: '{{ state.rows[0].sum }}' },
      { type: 'Text', content: 'Sum: {{ state.rows[0].sum }}' },
    ],
    { rows: [record] },
  );
  const expected = ['0.3', '1735425912.345601', '12345678901234567000', '0.30000000000000004'];
  // Only this check polls: once the table has loaded, the other components are there too.
  await expect.poll(() => stage.page.locator('td').allTextContents()).toEqual(expected);
  expect(await stage.page.locator('dd').allTextContents()).toEqual(expected);
  expect(await stage.page.locator('.kivo-heading, .kivo-text').allTextContents()).toEqual(['0.3', 'Sum: 0.3']);
});

test('a default order may use a field without a column', async () => {
  await showTable({ columns: [{ field: 'name' }], defaultSort: { field: 'price.net', dir: 'desc' } });
  // Prices of 20, 5 and null: the empty one is last even in descending order.
  expect(await names()).toEqual(['Item 9', 'item 10', 'item 1']);
});

test('a column with a width leaves the row actions in view', async () => {
  await stage.page.setViewportSize({ width: 900, height: 600 });
  const fields = ['name', 'city', 'street', 'phone', 'status', 'amount'];
  // The first and the last column, since `fixedWidth` treats the last one differently when no
  // column shares the space.
  for (const wide of ['name', 'amount']) {
    // The other five columns have no width and share the rest.
    const columns = fields.map(field => ({ field, ...(field === wide && { width: 250 }) }));
    await showTable({ columns, rowActions: [{ label: 'Edit', onClick: [] }] });
    const right = (found: Element[]) => found.map(each => each.getBoundingClientRect().right);
    const [edge] = await stage.page.locator('.kivo-table').evaluateAll(right);
    const [action] = await stage.page.locator('.kivo-row-action').evaluateAll(right);
    // The button has to end inside the table's visible box, not beyond its scrolling edge.
    expect(action).toBeLessThan(edge as number);
    expect(await stage.page.locator('th', { hasText: wide }).evaluate(({ clientWidth }) => clientWidth)).toBe(250);
  }
});

test('headers sort by mouse and keyboard, and the order outlasts a change of rows', async () => {
  await showTable({ defaultSort: { field: 'price.net', dir: 'desc' } });
  expect(await names()).toEqual(['Item 9', 'item 10', 'item 1']);
  await button('name').click();
  // The first click sorts ascending, because the first row has a text in this column.
  expect(await names()).toEqual(['item 1', 'Item 9', 'item 10']);
  // The click left the focus on the header's button, so Enter activates it again and reverses the
  // order.
  await stage.page.keyboard.press('Enter');
  // Without a first row there are no inferred columns either. The sort order has to survive that
  // and apply again when `name` returns.
  await stage.setState('rows', []);
  await stage.setState('rows', [...ROWS, { name: 'item 2' }]);
  expect(await names()).toEqual(['item 10', 'Item 9', 'item 2', 'item 1']);
  expect(await stage.page.locator('[aria-sort=descending]').textContent()).toBe('name▼');
});

test('Tab enters a sorted table at its first row', async () => {
  await showTable({ onRowClick: setState('clicked', true) });
  await button('name').click();
  // The first Tab goes to the header of `price.net`, the second to the rows.
  for (const key of ['Tab', 'Tab']) await stage.page.keyboard.press(key);
  // Sorted by name, the record 'c' is first. Its label ends in a comma and a space because its
  // price is empty.
  expect(await stage.page.evaluate(() => document.activeElement?.ariaLabel)).toBe('c, item 1, ');
});

test('the page stays while other state changes, and select-all covers only that page', async () => {
  // `hidden` is not set at first, so no row is filtered out.
  const source = '{{ state.rows.filter(this.name != state.hidden) }}';
  await showTable({ source, pageSize: 2, selection: { bindTo: 'picked' } }, { picked: ['a'] });
  const selectAll = stage.page.getByLabel('Select all on this page');
  // The first page holds 'a' and 'b', of which only 'a' is picked.
  expect(await selectAll.evaluate((box: HTMLInputElement) => box.indeterminate)).toBe(true);
  await button('Next').click();
  // This evaluates the source again with the same result. Equal row keys keep the second page
  // open.
  await stage.setState('hidden', 'matches no row');
  await selectAll.check();
  // Only 'c' is on the second page. 'a' was picked on the first and must stay.
  expect((await stage.state()).picked).toEqual(['a', 'c']);
  expect(await stage.page.getByRole('status').first().textContent()).toBe('Page 2 of 2 · 3 rows');
  await selectAll.uncheck();
  expect((await stage.state()).picked).toEqual(['a']);

  // Removes the only row of the second page, so the table has to go back to the first.
  await stage.setState('hidden', 'item 1');
  await expect.poll(names).toEqual(['item 10', 'Item 9']);
  // Two rows fit on one page, which needs no pager.
  expect(await button('Next').count()).toBe(0);
});

const NINE = Array.from({ length: 9 }, (_, id) => ({ id, name: `item ${id}` }));
/**
 * Returns a function, so that the change runs only after the test has opened the last page.
 */
const setRows = (rows: object[]) => () => stage.setState('rows', rows);

// The page stays if at most `pageSize` keys, here 3, came or went. An edit changes none and an
// added row one. Deleting three rows leaves 6 and so 2 pages, to which the index is clamped.
// Replacing all nine changes 18 keys and leads to page 1, as does a new order.
test.each([
  ['a row is edited', setRows(NINE.with(8, { id: 8, name: 'item edited' })), 'Page 3 of 3'],
  ['a row is added', setRows([{ id: 9, name: 'item 9' }, ...NINE]), 'Page 3 of 4'],
  ["the page's rows are deleted", setRows(NINE.slice(0, 6)), 'Page 2 of 2'],
  ['other rows replace them', setRows(NINE.map(row => ({ ...row, id: row.id + 9 }))), 'Page 1 of 3'],
  ['the order changes', () => button('name').click(), 'Page 1 of 3'],
])('on the last page, paging adapts when %s', async (_, change, expected) => {
  await showTable({ pageSize: 3 }, { rows: NINE });
  // Two clicks lead from page 1 to page 3.
  await button('Next').click({ clickCount: 2 });
  await change();
  expect(await stage.page.locator('.kivo-table-pager').textContent()).toContain(expected);
});

// The second row always has the `_id` 'b'. Once it also has an `id`, that one is stored instead,
// as a text; a `key` in the selection goes before both.
test.each([
  { name: '_id', extra: {}, key: undefined, picked: 'b' },
  { name: 'id, as text', extra: { id: 7 }, key: undefined, picked: '7' },
  { name: 'the named field', extra: { id: 7 }, key: 'name', picked: 'Item 9' },
])('ticking a row stores $name, and is no row click', async ({ extra, key, picked }) => {
  const props = { selection: { bindTo: 'picked', key }, onRowClick: setState('clicked', true) };
  // The bound state starts with a value that is no list, and the first tick has to replace it with
  // one.
  await showTable(props, { rows: [ROWS[0], { ...ROWS[1], ...extra }], picked: 'not a list' });
  await stage.page.getByLabel('Select row').last().check();
  // There is no `clicked` here, so the tick did not reach the row.
  expect(await stage.state()).toEqual({ rows: expect.anything(), picked: [picked] });
  expect(await rows().evaluateAll(all => all.map(row => row.ariaSelected))).toEqual(['false', 'true']);
});

test('in a desktop app the clicked row is active and toned rows are marked', async () => {
  const table = {
    type: 'Table',
    source: '{{ state.rows }}',
    rowTone: { field: 'late', map: { true: 'warning', '': 'default' } },
    onRowClick: setState('clicked', '{{ this._id }}'),
  };
  await stage.show(
    { meta: { id: 'app', name: 'App', target: 'rarezaz' }, pages: { home: { type: 'Page', children: [table] } } },
    { initialState: { rows: ROWS } },
  );
  await rows().first().click();
  // The arrow keys go on from the clicked row, 'a', to 'c', where Space acts as a click.
  for (const key of ['ArrowDown', 'ArrowDown', 'Space']) await stage.page.keyboard.press(key);
  expect((await stage.state()).clicked).toBe('c');
  // The active mark has moved from the first row to the last. Only 'b' is toned: the others have
  // no `late`, whose empty text maps to `default`.
  expect(await rows().evaluateAll(all => all.map(row => Object.keys(row.dataset)))).toEqual([
    [],
    ['toned'],
    ['active'],
  ]);
});

test('a row action asks first, and Escape or Enter there leaves the modal around the table open', async () => {
  const { page } = stage;
  const action = {
    label: '{{ state.verb }} {{ this._id }}',
    confirm: true,
    onClick: setState('ran', '{{ this._id }}'),
  };
  const table = { type: 'Table', source: '{{ state.rows }}', rowActions: [action], onRowClick: setState('row', 1) };
  await stage.showNodes([{ type: 'Modal', open: 'true', onClose: setState('closed', true), children: [table] }], {
    rows: ROWS,
    verb: 'Drop',
  });
  const question = page.getByText('Are you sure you want to continue?');
  // Both keys have to close the question without running the action.
  for (const key of ['Escape', 'Enter']) {
    await button('Drop b').click();
    await question.waitFor();
    await page.keyboard.press(key);
    await question.waitFor({ state: 'detached' });
  }
  // No `ran`, `closed` or `row`: the action did not run, the modal got no Escape, and the row got
  // no click.
  expect(Object.keys(await stage.state())).toEqual(['rows', 'verb']);

  // The records stay the same objects, so the rows render again only because `areEqual` compares
  // the labels.
  await stage.setState('verb', 'Delete');
  await button('Delete b').click();
  await button('OK').click();
  await expect.poll(stage.state).toEqual({ rows: ROWS, verb: 'Delete', ran: 'b' });
});

test('dragging a grip resizes its column without sorting, and long text is truncated', async () => {
  const { page } = stage;
  const columns = [{ field: 'name', width: 100 }, { field: '_id' }];
  await showTable({ columns, resizableColumns: true }, { rows: [{ name: 'long '.repeat(50) }] });
  const width = () =>
    page
      .locator('td')
      .first()
      .evaluate((cell: HTMLElement) => cell.offsetWidth);
  // The 50 words must not widen the column beyond its 100 pixels.
  expect(await width()).toBe(100);
  const grip = page.getByRole('separator', { name: 'name' });
  const { x = 0, y = 0 } = (await grip.boundingBox()) ?? {};
  // Two pixels into the grip. The drag to `x + 62` thus covers 60 pixels and makes the column 160
  // wide.
  await page.mouse.move(x + 2, y + 5);
  await page.mouse.down();
  await page.mouse.move(x + 62, y + 5);
  await expect.poll(width).toBe(160);
  // Past the minimum width the pointer leaves the grip and is released over the header cell.
  await page.mouse.move(x - 88, y + 5);
  await page.mouse.up();
  // Releasing the button over the header cell must not have sorted it.
  expect(await page.locator('[aria-sort]').count()).toBe(0);
  // The drag asked for 100 - 90 = 10 pixels, so the width shown is the minimum. A key press has to
  // widen the column from there at once.
  const narrowest = await width();
  await grip.press('ArrowRight');
  expect(await width()).toBeGreaterThan(narrowest);
});

test('an unpaged table renders thousands of rows as they are scrolled to, and selects them all', async () => {
  const many = Array.from({ length: 3000 }, (_, id) => ({ id, name: `item ${id}` }));
  await showTable({ columns: [{ field: 'name' }], selection: { bindTo: 'picked' } }, { rows: many });
  // Far fewer rows than records are in the page at a time.
  expect(await rows().count()).toBeLessThan(300);
  await stage.page.getByLabel('Select all on this page').check();
  // Without a page size all rows form one page, so those not yet rendered are picked too.
  expect((await stage.state()).picked).toHaveLength(3000);
  await stage.page.evaluate(() => scrollTo(0, document.documentElement.scrollHeight / 2));
  const middle = stage.page.getByRole('row', { name: 'item 1500', selected: true });
  // 1,500 records come before this one and the header counts as row 1, hence 1500 + 2.
  expect(await middle.getAttribute('aria-rowindex')).toBe('1502');
});

test('the rows are one tab stop, in which arrow keys reach each row, check box and action', async () => {
  const { page } = stage;
  const table = {
    type: 'Table',
    source: '{{ state.rows }}',
    columns: [{ field: 'name' }, { field: 'price.net' }],
    selection: { bindTo: 'picked' },
    onRowClick: setState('clicked', '{{ this.name }}'),
    rowActions: [{ label: 'Delete', onClick: setState('rows', '{{ state.rows.filter(this.id != 1) }}') }],
  };
  const many = Array.from({ length: 500 }, (_, id) => ({ id, name: `item ${id}`, 'price.net': id }));
  await stage.showNodes([table, { type: 'Button', label: 'After' }], { rows: many });
  await button('price.net').focus();
  // Tells where the focus is after the last key: the label or text of the element, then its
  // description, as in 'Select row of item 1'.
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
    return page.evaluate(() => {
      const focused = document.activeElement;
      const [name, description] = ['label', 'description'].map(kind => focused?.getAttribute(`aria-${kind}`));
      return [name ?? focused?.textContent, description].filter(Boolean).join(' of ');
    });
  };
  expect(await press('Tab')).toBe('item 0, 0');
  // One Tab leaves the table, however many rows and controls follow.
  expect(await press('Tab')).toBe('After');
  // Shift+Tab returns to the first row, and Space ticks the check box of the second.
  expect(await press('Shift+Tab', 'ArrowDown', 'ArrowRight', 'Space')).toBe('Select row of item 1');
  // The second ArrowRight has nowhere to go and stays on the action. ArrowUp then keeps to the
  // action while it changes the row.
  expect(await press('ArrowRight', 'ArrowRight', 'ArrowUp')).toBe('Delete of item 0');
  await press('ArrowDown', 'Enter');
  await page.getByRole('row', { name: 'item 1, 1', exact: true }).waitFor({ state: 'detached' });
  // Another Enter must not delete the next row, but Tab goes on there.
  await press('Enter');
  // Had the second Enter deleted item 2, this would name item 3.
  expect(await press('Tab')).toBe('Delete of item 2');
  // Two ArrowLefts lead from the action over the check box to the row itself, so End lands on the
  // last row and Enter clicks it.
  expect(await press('Home', 'ArrowLeft', 'ArrowLeft', 'End', 'Enter')).toBe('item 499, 499');
  // Deleting the ticked row leaves its key in `picked`.
  expect(await stage.state()).toMatchObject({ picked: ['1'], clicked: 'item 499' });
  expect(await seriousAccessibilityFindings(page)).toEqual([]);
});

test.each(['Table', 'List'])('in a %s of rows without ids, a second key does not remove the next row', async type => {
  const { page } = stage;
  // The name is stored first, since inside the filter `this` is the row being tested and no longer
  // the one clicked.
  const onClick = [
    ...setState('gone', '{{ this.name }}'),
    ...setState('rows', '{{ state.rows.filter(this.name != state.gone) }}'),
  ];
  const button = { label: 'Drop', onClick };
  const rows = type === 'Table' ? { rowActions: [button] } : { children: [{ type: 'Button', ...button }] };
  await stage.showNodes([{ type, source: '{{ state.rows }}', ...rows }], {
    rows: ['a', 'b', 'c'].map(name => ({ name })),
  });
  const drop = page.getByRole('button', { name: 'Drop' });
  await drop.first().click();
  // The keys may only be pressed once 'a' is gone, or they would act on its own button.
  await expect.poll(() => drop.count()).toBe(2);
  // Both keys are tried, as browsers activate a button when Space is released but when Enter is
  // pressed.
  await page.keyboard.press('Space');
  await page.keyboard.press('Enter');
  expect((await stage.state()).rows).toEqual([{ name: 'b' }, { name: 'c' }]);
});

const TEXTS = ['2027-01-01', '対応完了済み', '東京都立産業技術研究センター', '定期保守契約', '-'];
/**
 * A header row, the row of dashes that Markdown needs below it, and one row of cells.
 */
const TABLE_MARKDOWN = [TEXTS, TEXTS.map(() => '-'), TEXTS].map(cells => `|${cells.join('|')}|`).join('\n');

test.each([
  { type: 'Table', source: '{{ state.rows }}' },
  { type: 'Markdown', content: TABLE_MARKDOWN },
])('a narrow $type scrolls instead of breaking Japanese text after every character', async node => {
  const { page } = stage;
  await page.setViewportSize({ width: 320, height: 600 });
  // Each text is both the name and the value of a field, so the header has to fit the same texts
  // as the cells.
  await stage.showNodes([node], { rows: [Object.fromEntries(TEXTS.map(text => [text, text]))] });
  await page.locator('table').waitFor();
  const lines = await page.locator('td').evaluateAll(cells =>
    cells.map(cell => {
      // A range around the cell's first text node has one rectangle for each line of the text,
      // which gives the number of lines.
      const range = new Range();
      range.selectNode(document.createTreeWalker(cell, NodeFilter.SHOW_TEXT).nextNode() as Node);
      return range.getClientRects().length;
    }),
  );
  // Only the third and longest text may wrap, and only once.
  expect(lines).toEqual([1, 1, 2, 1, 1]);
  expect((await page.locator('thead').boundingBox())?.height).toBeLessThan(80);
});
