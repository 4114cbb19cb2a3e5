/*
 * Runs the inner-agent backend against a test database and a fake control plane. Before each test
 * both are made anew, with one user, one app and a provider that has no web search of its own. A
 * test steers the fake through `events` and `startError`, then checks the result, the parameters
 * collected in `started` and the rows left in the tables. `invoke` builds a new backend for each
 * call, so invocation counts start over while rows and started turns add up within a test.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { db } from '#infra/db/db.ts';
import {
  agentProviders,
  innerAgentSessionEntries,
  sessions,
  tenantSkillFiles,
  tenantSkills,
} from '#infra/db/schema.ts';
import { innerAgentSessionStore } from '#modules/apps/sessions/transcripts.ts';
import { AgentControlPlane } from '#test/fakes/agent-control-plane.ts';
import { addProvider } from '#test/support/data/metering.ts';
import { addApp, addUser, appSpec, openPlatformData } from '#test/support/data/platform-data.ts';
import { parseStoredAppSpec } from '../dsl/loading/load-spec.ts';
import type { AgentInvokeRequest } from '../runtime/transport/transport.ts';
import { buildUlvoInnerAgentBackend, type InnerAgentOptions } from './inner-agent.ts';

/**
 * Assigned anew before each test. The helpers below read `controlPlane` only when called, so they
 * get the current one.
 */
let data: ReturnType<typeof openPlatformData>;
let controlPlane: AgentControlPlane;
beforeEach(async () => {
  data = openPlatformData();
  controlPlane = new AgentControlPlane();
  await addApp('app', await addUser('ada'));
  await addProvider('main', { supportsWebSearch: false });
});
afterEach(() => data.close());

/**
 * `plain` has a blank persona and a repeated operation, which must both disappear. `chat` is the
 * only agent with a conversation. `scout` asks for more turns than the cap and names skill `b`
 * twice, as well as `x`, which another user owns.
 */
const agents = {
  plain: { mode: 'sub', persona: ' \n', allowedOperations: ['read', 'read'] },
  chat: { mode: 'main' },
  scout: {
    mode: 'sub',
    persona: ' Be bold. ',
    thinking: true,
    web: true,
    maxTurns: 80,
    allowedSkills: ['b', 'x', 'a', 'b'],
  },
};
const spec = parseStoredAppSpec(appSpec({ meta: { id: 'app', name: { en: 'Garden', ja: '庭' } }, agents }));

/**
 * `options` is spread last, so that a test can replace any of the defaults.
 */
const backend = (options: Partial<InnerAgentOptions> = {}) =>
  buildUlvoInnerAgentBackend({
    tenantId: 'ada',
    scratchAppId: 'app',
    sessionId: 'run',
    spec,
    controlPlane,
    // `delete` is listed twice on purpose: the first entry has no effect declared and must win
    // over the later, read-only one. `costly` is read-only but opts out through `agentSafe`.
    loadAvailableOperations: async () => [
      { name: 'read', effect: 'read' },
      { name: 'documented', effect: 'read', description: 'Reads' },
      { name: 'costly', effect: 'read', agentSafe: false },
      { name: 'delete' },
      { name: 'delete', effect: 'read' },
    ],
    ...options,
  });
const request = { appId: 'app', sessionId: 'ignored', agentName: 'plain', prompt: 'Go' };
const invoke = (values: Partial<AgentInvokeRequest> = {}) => backend()({ ...request, ...values });
const entries = async () => db.select().from(innerAgentSessionEntries).orderBy(innerAgentSessionEntries.position);

test('a plain agent starts with its defaults and without the optional members', async () => {
  // An array is not a plain record, so `outputSchema` must be missing from the started turn.
  expect(await invoke({ outputSchema: [] as never })).toEqual({ ok: true, finalText: '' });
  expect(controlPlane.started).toEqual([
    {
      ctx: { tenantId: 'ada', appId: 'app', sessionId: 'run' },
      agentName: 'plain',
      mode: 'sub',
      prompt: 'Go',
      systemPrompt: expect.stringMatching(/^You are .* "Garden"\. .* never invent data\.$/),
      allowedOperations: ['read'],
      maxTurns: 10,
      isFirstTurn: true,
      skills: [],
      providerId: 'main',
      model: 'main-model',
      nativeWebSearch: false,
    },
  ]);
  expect(await db.select().from(sessions)).toMatchObject([
    { id: 'run', kind: 'preview', nameLocked: true, userId: 'ada' },
  ]);
  // Only agents of mode `main` get their prompts stored.
  expect(await entries()).toEqual([]);
  // An empty list in the request is a choice of its own and must not fall back to the agent's
  // `read`.
  await invoke({ allowedOperations: [] });
  expect(controlPlane.started[1]?.allowedOperations).toEqual([]);
});

test("an agent's options, documented operations and skills are passed on", async () => {
  const times = { description: '', createdAt: new Date(), updatedAt: new Date() };
  const skills = [
    ['a', 'ada'],
    ['b', 'ada'],
    ['x', await addUser('eve')],
  ] as const;
  await db.insert(tenantSkills).values(skills.map(([name, ownerId]) => ({ id: name, name, ownerId, ...times })));
  const file = { path: 'SKILL.md', content: '', isBinary: false };
  await db.insert(tenantSkillFiles).values({ skillId: 'b', ...file });
  const scout = { agentName: 'scout', locale: 'ja', allowedOperations: ['read', 'documented'], outputSchema: { a: 1 } };
  await invoke(scout);
  // Added between the two calls: the first has to make do with `main`, the second can prefer the
  // provider that searches.
  await addProvider('searching');
  await invoke(scout);

  const [first, second] = controlPlane.started;
  const b = { name: 'b', files: [file] };
  expect(first).toMatchObject({ effort: 'low', allowWeb: true, maxTurns: 50, outputSchema: { a: 1 } });
  // `b` comes twice, as in `allowedSkills`, `a` has no files but is kept, and `x` is left out.
  // `read` has no description and so no entry in the docs.
  expect([first?.skills, first?.operationDocs]).toEqual([[b, { name: 'a', files: [] }, b], { documented: 'Reads' }]);
  expect(first?.systemPrompt).toMatch(
    /^Be bold\.\n\n---\n\nYou .*"庭".*WebSearch is not available.*STOP.*\n\nReply .* Japanese/,
  );
  expect(second).toMatchObject({
    providerId: 'searching',
    systemPrompt: expect.stringContaining('WebFetch and WebSearch'),
  });
});

// `constructor` exists on every plain object by inheritance, so only a lookup of own fields
// refuses it. In the second case unknown names are reported, without repeats, before the side
// effects of `delete` matter.
test.each([
  [{ agentName: 'constructor' }, "Agent 'constructor' not declared"],
  [{ allowedOperations: ['delete', 'b', 'a', 'b'] }, 'unknown operation(s): b, a'],
  [{ allowedOperations: ['costly'] }, 'may only include read-only'],
  [{ allowedOperations: ['delete'] }, 'may only include read-only'],
])('%j is refused before anything is written', async (values, error) => {
  expect(await invoke(values)).toEqual({ ok: false, finalText: '', error: expect.stringContaining(error) });
  expect(await db.select().from(sessions)).toEqual([]);
});

// Fractions are rounded down: 2.7 allowed and 1.9 used become 2 and 1, which leaves one. A
// negative maximum becomes 0, so the first call is already refused.
test.each([
  [{}, 10, 10],
  [{ maxInvocations: 2.7, alreadyUsed: 1.9 }, 1, 2],
  [{ maxInvocations: -1 }, 0, 0],
])('with %j, %i more invocations are counted, failed ones included', async (options, left, limit) => {
  // Without providers, each counted invocation fails, which shows that failures use up the limit
  // too.
  await db.delete(agentProviders);
  const invokeAgent = backend(options);
  // A request for another app is refused before counting. If it counted, the loop below would
  // reach the limit one call early.
  expect((await invokeAgent({ ...request, appId: 'other' })).error).toBe('ulvo-agent-scope-mismatch');
  for (let count = 0; count < left; count++)
    expect((await invokeAgent(request)).error).toMatch(/^No inner-agent model/);
  expect((await invokeAgent(request)).error).toBe(`ulvo_inner_agent_limit_reached:${limit}`);
  expect(invokeAgent.used()).toBe(limit);
});

test('a conversation anchors each started prompt, and is past its first turn once the agent has written', async () => {
  await invoke({ agentName: 'chat', prompt: 'One' });
  await invoke({ agentName: 'chat', prompt: 'Two' });
  // Stands for the agent's own output. The stored prompts `One` and `Two` alone do not end the
  // first turn.
  await innerAgentSessionStore.append({ sessionId: 'run', subpath: 'agents/chat' }, [{ type: 'assistant' }]);
  await invoke({ agentName: 'chat', prompt: 'Three' });
  expect(controlPlane.started.map(turn => turn.isFirstTurn)).toEqual([true, true, false]);

  for (const [message, error] of [
    ['HTTP 409: agent_busy', 'agent_busy'],
    ['No runner', 'No runner'],
  ]) {
    controlPlane.startError = new Error(message);
    expect(await invoke({ agentName: 'chat', prompt: 'Refused' })).toMatchObject({ ok: false, error });
  }
  const anchor = (position: number, text: string) => ({
    position,
    kind: 'kivo',
    payload: { type: 'kivo:user-prompt', text },
  });
  // Neither refused prompt has left an anchor behind.
  expect(await entries()).toMatchObject([anchor(0, 'One'), anchor(1, 'Two'), { kind: 'sdk' }, anchor(3, 'Three')]);
});

const bind = (n: number) => ({ type: 'binding', updates: { '$.n': n } });
const done = { type: 'done' };

// The last binding before `done` replaces earlier ones, and `bind(3)` after it is not read. The
// last error wins as a whole, so code `a` of the first is gone. A stream that ends without `done`
// still counts as finished.
test.each([
  [[bind(1), { type: 'thinking' }, bind(2), done, bind(3)], { ok: true, bindingUpdates: { '$.n': 2 } }],
  [
    [bind(1), { type: 'error', message: 'First', code: 'a' }, { type: 'error', message: 'Last' }, done],
    { ok: false, error: 'Last', bindingUpdates: { '$.n': 1 } },
  ],
  [
    [{ type: 'error', message: 'Too long', code: 'max_turns' }],
    { ok: false, error: 'Too long', errorCode: 'max_turns' },
  ],
  [[bind(1)], { ok: true, bindingUpdates: { '$.n': 1 } }],
])('the events %j end in %j', async (events, result) => {
  controlPlane.events = events;
  expect(await invoke()).toEqual({ finalText: '', ...result });
});

test("a failing stream, and a session id that is another app's, are thrown", async () => {
  controlPlane.events = [new Error('connection reset')];
  await expect(invoke()).rejects.toThrow('connection reset');
  await addApp('other', 'ada');
  // The first call created session `run` for `app` before its stream failed, so the same id cannot
  // be used for `other`.
  await expect(backend({ scratchAppId: 'other' })({ ...request, appId: 'other' })).rejects.toThrow();
  expect(controlPlane.started).toHaveLength(1);
});
