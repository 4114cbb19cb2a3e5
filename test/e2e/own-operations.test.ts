/*
 * Installs a small shop app in a running host and clicks its buttons, to check that database work
 * done by an app's own operations reaches the page. The heading joins a live count, a query result
 * and a state value, so one line of text shows all three at once. The clicks build on each other's
 * rows, so their order matters: each expected heading includes what the earlier clicks left
 * behind.
 */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { RunningHost } from '../support/host/running-host.ts';

/**
 * With `writeTo`, the operation's result lands at that state path. Without it the state keeps its
 * value, which is why the heading still ends in "Sold" after Fail.
 */
const button = (label: string, operation: string, writeTo?: string) => ({
  type: 'Button',
  label,
  onClick: [{ type: 'operation.call', operation, writeTo }],
});

/**
 * `sell` starts three chains without awaiting them and returns at once, so most of its writes come
 * after its answer. Each chain counts from 99 down to 0, which makes 100 sales, so 300 in all and
 * 500 - 300 = 200 left. `fail` inserts its row before it throws, and that row stays: 301.
 */
const SHOP = {
  version: '0.1',
  meta: { id: 'shop', name: 'Shop', target: 'rarezaz' },
  data: {
    collections: { sales: { schema: { of: 'string' } }, stock: { schema: {}, seed: [{ left: 500, looks: 0 }] } },
    queries: { left: { operation: 'left' } },
  },
  operations: {
    left: {
      description: '',
      body: `async (_, ctx) => {
        const [{ left }] = await ctx.db.query({ collection: 'stock' });
        ctx.db.increment({ collection: 'stock', where: {}, field: 'looks' });
        return left;
      }`,
    },
    sell: {
      description: '',
      body: `async (_, ctx) => {
        const sell = async of => {
          await ctx.db.insert({ collection: 'sales', rows: [{ of }] });
          await ctx.db.increment({ collection: 'stock', where: {}, field: 'left', by: -1 });
          if (of > 0) await sell(of - 1);
        };
        [99, 99, 99].forEach(sell);
        return 'Sold';
      }`,
    },
    fail: {
      description: '',
      body: `async (_, ctx) => {
        await ctx.db.insert({ collection: 'sales', rows: [{ of: 'nothing' }] });
        throw new Error('Sold out');
      }`,
    },
    name: { description: '', body: 'async () => { const document = { name: "Invoice" }; return document.name; }' },
  },
  pages: {
    home: {
      type: 'Page',
      children: [
        {
          type: 'Heading',
          level: 1,
          content: '{{ collection.sales.count }} sales, {{ query.left }} left, {{ state.said }}',
        },
        { type: 'Text', content: 'Looked up {{ collection.stock.first.looks }} times' },
        button('Sell', 'sell', 'state.said'),
        button('Fail', 'fail'),
        button('Name', 'name', 'state.said'),
      ],
    },
  },
};

let host: RunningHost;
let shop: Page;
beforeAll(async () => {
  host = new RunningHost();
  await host.start();
  shop = await host.openApp(SHOP);
});
afterAll(() => host.remove());

test("an app's own code does all that it says, and the page shows it", async () => {
  const click = (name: string) => shop.getByRole('button', { name }).click();
  // Polls, because the late writes reach the page some time after the click has returned.
  const shows = (text: string) => expect.poll(() => shop.getByRole('heading').textContent()).toBe(text);
  await click('Sell');
  await shows('300 sales, 200 left, Sold');
  await click('Fail');
  await shop.getByText('Sold out').waitFor();
  await shows('301 sales, 200 left, Sold');
  await click('Name');
  await shows('301 sales, 200 left, Invoice');
  // A query whose own late calls refetched it would never come to rest.
  const looks = await shop.getByText(/^Looked up \d+ times$/).textContent();
  // "Looked up 12 times" becomes 12. A missing text gives NaN, which fails the comparison too.
  expect(Number(looks?.replace(/\D+/g, ''))).toBeLessThan(30);
});
