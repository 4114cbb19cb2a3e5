import { expect, test } from 'vitest';
import { RecordingPage } from '#test/fakes/shell/recording-window.ts';
import { PageOperations } from './page-operations.ts';

test('a page that calls without end is refused in time, and other pages come in between', async () => {
  const operations = new PageOperations();
  const flooder = new RecordingPage();
  const started: string[] = [];
  const flood = Array.from({ length: 101 }, () =>
    operations.run(flooder, 'platform.db.query', async () => started.push('flooder')),
  );
  const quick = operations.run(new RecordingPage(), 'platform.db.query', async () => started.push('other'));
  await expect(flood.pop()).rejects.toMatchObject({ status: 429, message: expect.stringContaining('fewer rows') });
  await Promise.all([...flood, quick]);
  expect(started.indexOf('other')).toBeLessThan(10);
  expect(await operations.run(flooder, 'platform.db.query', async () => 'served again')).toBe('served again');
});

test('a page that has loaded again does not wait for its earlier calls', async () => {
  const operations = new PageOperations();
  const page = new RecordingPage();
  for (let call = 0; call < 100; call++) void operations.run(page, 'platform.db.query', () => new Promise(() => {}));
  page.documentId = 'reloaded';
  expect(await operations.run(page, 'platform.db.query', async () => 'served')).toBe('served');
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
