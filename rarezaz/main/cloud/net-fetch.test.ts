/*
 * Wraps a fake shell and a fallback whose bodies tell which of them answered, then flips `isReady`
 * to see the route change.
 */
import { expect, test } from 'vitest';
import { throughShell } from './net-fetch.ts';

test('only HTTP requests go through a ready shell, and responses have their URL', async () => {
  const shell = { isReady: false, netFetch: async () => new Response('shell') };
  const routed = throughShell(shell, async () => new Response('before'));
  const ask = async (input: string | URL | Request) => {
    const answer = await routed(input);
    return [await answer.text(), answer.url];
  };
  expect(await ask('https://example.org/')).toEqual(['before', '']);
  shell.isReady = true;
  // The scheme matches in any letter case, and a string URL is reported as written, whereas a
  // `URL` object arrives normalized.
  expect(await ask('HTTPS://example.org/a')).toEqual(['shell', 'HTTPS://example.org/a']);
  expect(await ask(new URL('http://example.org'))).toEqual(['shell', 'http://example.org/']);
  expect(await ask(new Request('http://example.org/b'))).toEqual(['shell', 'http://example.org/b']);
  expect(await ask('data:,text')).toEqual(['before', '']);
});
