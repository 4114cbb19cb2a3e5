/*
 * Runs session naming with its default title step, so that each request passes through the gateway
 * code to a local fake upstream. The hooks open fresh platform data with one session `s` of tenant
 * `ada` and close it again. A provider exists only after `serve` has added it, so the order of
 * `serve` and `name` within a test matters. The tests compare the returned name with what the
 * upstream received and with the charge and token rows.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { db } from '#infra/db/db.ts';
import { agentLlmTokens } from '#infra/db/schema.ts';
import { jsonReply, messageReply, plainReply, type Reply, startUpstream } from '#test/fakes/upstream.ts';
import { addProvider, readCharges, setSetting } from '#test/support/data/metering.ts';
import { addApp, addUser, openPlatformData } from '#test/support/data/platform-data.ts';
import { createSession } from '../session-store.ts';
import { runSessionNaming } from './session-naming.ts';

let data: ReturnType<typeof openPlatformData>;
beforeEach(async () => {
  data = openPlatformData();
  await createSession('ada', await addApp('app', await addUser('ada')), { id: 's' });
});
afterEach(() => data.close());

const prompt = 'Plan my garden';

/**
 * Passes no title hint, so the expression step is skipped and the prompt goes to the model unless
 * the call can't be opened.
 */
async function name(locale?: string) {
  const session = { tenantId: 'ada', appId: 'app', sessionId: 's' };
  const payer = { owner: { kind: 'public', id: 'g1' }, sponsored: false, viewer: null, planCode: null } as const;
  return (await runSessionNaming({ ...session, ...payer, locale, context: { kind: 'prompt', text: prompt } })).name;
}

/**
 * The scope has to equal the pool that `nameTextViaLlm` asks for, or the call ends as
 * `no_provider`.
 */
async function serve(reply: Reply) {
  const upstream = await startUpstream(reply);
  await addProvider('namer', { scope: 'session-naming', baseUrl: upstream.url });
  return upstream;
}

const recorded = (title: string, name = 'record_title') => ({ type: 'tool_use', name, input: { title } });
const text = (text: string) => ({ type: 'text', text });

test('the model is made to call the title tool, and the call is charged', async () => {
  // Two decoys come before the title: a text block and a call of another tool. The quotes around
  // the title differ on purpose, since each end is stripped on its own.
  const upstream = await serve(messageReply(text('Sure'), recorded('Other', 'search'), recorded('"Weekly plan\'')));
  expect(await name('ja')).toBe('Weekly plan');
  expect(upstream.bodies()).toMatchObject([
    {
      max_tokens: 64,
      tool_choice: { type: 'tool', name: 'record_title' },
      system: expect.stringMatching(/punctuation\)\. Write the title in the "ja" locale\.$/),
      messages: [{ role: 'user', content: prompt }],
    },
  ]);
  expect(await readCharges()).toMatchObject([
    { ownerId: 'global', reason: 'inner', modelTier: 'basic', sessionId: 's' },
  ]);
});

// An empty title is a skip and gives null, while a failed call is an error and falls back to the
// prompt. In the first row the leading space shields the opening quote: only the closing one is
// stripped, and trimming comes afterwards.
test.each([
  ['a quote behind a space', messageReply(recorded(' "Beds"')), '"Beds'],
  ['a blank tool title', messageReply(recorded(' '), text('From text')), 'From text'],
  ['a block of another type', messageReply({ type: 'output', text: 'From the first' }), 'From the first'],
  ['an empty title', messageReply(text('""')), null],
  ['an error status', jsonReply({}, 500), prompt],
  ['a body that is no JSON', plainReply('<html>'), prompt],
])('a reply with %s leaves no token, and names the session as expected', async (_, reply, expected) => {
  await serve(reply);
  expect(await name()).toBe(expected);
  expect(await db.select().from(agentLlmTokens)).toEqual([]);
});

test('no provider, no credits and a failure before the request all leave the session unnamed', async () => {
  expect(await name()).toBeNull();
  const upstream = await serve(messageReply(text('Never asked')));
  await setSetting('credits.config', { reserveCredits: 200 });
  expect(await name()).toBeNull();
  await setSetting('credits.config', {});
  // Without this table the call can't be opened, which throws before the `try` in
  // `nameTextViaLlm`. The result is therefore null and not the prompt.
  data.sqlite.exec('DROP TABLE agent_llm_tokens');
  expect(await name()).toBeNull();
  expect(upstream.requests).toEqual([]);
});
