/*
 * Exercises takeSingleInstance on real temporary folders: first with a lock file that isn't a
 * database, then as the host whose socket receives messages.
 */
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { takeSingleInstance } from './single-instance.ts';

test('a corrupt lock file throws instead of counting as another host', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'kivo-lock-'));
  writeFileSync(join(folder, 'lock'), 'no database '.repeat(100));
  await expect(takeSingleInstance(folder, [], () => {})).rejects.toThrow('not a database');
  rmSync(folder, { recursive: true });
});

test('only a list of strings on the socket counts as a second start', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'kivo-lock-'));
  const starts: unknown[] = [];
  const stop = await takeSingleInstance(folder, [], argv => starts.push(argv));
  for (const message of ['[1]', '["a", null]', '{"length":1}', '["a', '["kivo://open/a"]']) {
    // The host calls back in the same handler that ends its side, so after 'close' the message has
    // been judged. Without resume() the unread socket would never close.
    await once(connect(join(folder, 'socket')).end(message).resume(), 'close');
  }
  expect(starts).toEqual([['kivo://open/a']]);
  stop?.();
  rmSync(folder, { recursive: true });
});
