import { setImmediate as nextTurn } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { RecordingPage } from '#test/fakes/shell/recording-window.ts';
import { PageOperations } from './page-operations.ts';

test.each(['query', 'insert'])(
  'a page that calls %s without end is refused in time, and others come in between',
  async name => {
    const operations = new PageOperations();
    const flooder = new RecordingPage();
    const started: string[] = [];
    const flood = Array.from({ length: 101 }, () =>
      operations.run(flooder, `platform.db.${name}`, async () => started.push('flooder')),
    );
    const call = async () => started.push('other');
    const quick = nextTurn().then(() => operations.run(new RecordingPage(), `platform.db.${name}`, call));
    await expect(flood.pop()).rejects.toMatchObject({ status: 429, message: expect.stringContaining('fewer rows') });
    await Promise.all([...flood, quick]);
    expect(started.indexOf('other')).toBeLessThan(10);
    expect(await operations.run(flooder, 'platform.db.query', async () => 'served again')).toBe('served again');
  },
);

test('a page that has loaded again does not wait for its earlier calls', async () => {
  const operations = new PageOperations();
  const page = new RecordingPage();
  for (let call = 0; call < 100; call++) void operations.run(page, 'platform.db.query', () => new Promise(() => {}));
  page.documentId = 'reloaded';
  expect(await operations.run(page, 'platform.db.query', async () => 'served')).toBe('served');
});

test('a read begins after all earlier writes of its page', async () => {
  const operations = new PageOperations();
  const page = new RecordingPage();
  const order: string[] = [];
  const write = async () => {
    order.push('write');
    await nextTurn();
  };
  for (let call = 0; call < 9; call++) void operations.run(page, 'platform.db.update', write);
  await operations.run(page, 'platform.db.query', async () => order.push('read'));
  expect(order.indexOf('read')).toBe(9);
});

test('a read waits until its page has taken earlier replies, but a write does not', async () => {
  const page = new RecordingPage();
  const { promise, resolve } = Promise.withResolvers<void>();
  const order: string[] = [];
  page.hasCaughtUp = () => promise.then(() => void order.push('caught up'));
  const operations = new PageOperations();
  const read = operations.run(page, 'platform.db.query', async () => order.push('read'));
  await operations.run(page, 'platform.db.update', async () => order.push('written'));
  resolve();
  await read;
  expect(order).toEqual(['written', 'caught up', 'read']);
});
