import { expect, test } from 'vitest';
import type { WriteResult } from './app-api.ts';
import { ServiceCopy } from './service-copy.ts';

const setTo = (value: string) => () => value;

test('a change outlasts every reply that may be older than it, and no other', async () => {
  const copy = new ServiceCopy('private');
  const write = Promise.withResolvers<WriteResult>();
  const replies = [copy.startLoad()];
  const change = copy.change(setTo('public'), write.promise);
  replies.push(copy.startLoad());
  for (const showReply of replies) {
    showReply('private');
    expect(copy.getValue()).toBe('public');
  }
  write.resolve(true);
  await change;
  replies[1]?.('private');
  expect(copy.getValue()).toBe('public');
  copy.startLoad()('changed elsewhere');
  expect(copy.getValue()).toBe('changed elsewhere');
});

test('a refused change gives way to what the service has said since', async () => {
  const copy = new ServiceCopy('private');
  const write = Promise.withResolvers<WriteResult>();
  const change = copy.change(setTo('public'), write.promise);
  copy.startLoad()('unlisted');
  write.resolve('public_restricted');
  expect([await change, copy.getValue()]).toEqual(['public_restricted', 'unlisted']);
});
