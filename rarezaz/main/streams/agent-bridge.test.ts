/*
 * Runs a real AgentBridge against fake dependencies and checks what it sends to the service and
 * what it withholds from the page. Each test starts with a new bridge and an empty answer list,
 * then swaps single fakes to set up its case. Tool calls are answered in the background after
 * intercept has resolved, so the tests poll for the answer or the warning.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest';
import type { AgentStreamItem } from '#platform/runtime/transport/transport.ts';
import type { DeviceToolAnswer } from '../cloud/endpoints.ts';
import { AgentBridge, type AgentBridgeDeps, DEVICE_TOOL_RESULT_MAX_BYTES } from './agent-bridge.ts';

let answers: DeviceToolAnswer[];
/**
 * Writable because tests replace fakes after the bridge is built. This works because the bridge
 * keeps this same object and looks up each function when it calls it.
 */
let deps: { -readonly [Name in keyof AgentBridgeDeps]: AgentBridgeDeps[Name] };
let bridge: AgentBridge;

beforeEach(() => {
  answers = [];
  deps = {
    sessionKind: async () => 'runtime',
    installedVersion: () => 'v1',
    runToolCall: vi.fn(async () => 'value'),
    answer: async answer => answers.push(answer),
    renameLocalSession: async () => true,
    warn: vi.fn(),
  };
  bridge = new AgentBridge(deps);
});

const turn = { appId: 'app', sessionId: 'session', agentName: 'helper' };
/**
 * The cast allows events with only the fields a test needs; the bridge reads ev and ignores seq.
 */
const event = (ev: object) => ({ ev, seq: null }) as AgentStreamItem;
const call = (callId: string) => event({ type: 'device-tool-call', callId, operation: 'plants', params: { a: 1 } });

/**
 * Fails for a call the bridge treats as a duplicate: no answer arrives, so the count never reaches
 * before + 1.
 */
async function answerTo(callId: string): Promise<DeviceToolAnswer | undefined> {
  const before = answers.length;
  expect(await bridge.intercept({ ...turn, allowed: ['plants'] }, call(callId))).toBe(true);
  await vi.waitFor(() => expect(answers.length).toBe(before + 1));
  return answers.at(-1);
}

test.each([
  { kind: 'preview', version: 'v1', specRef: 'draft' },
  { kind: 'runtime', version: 'v1', specRef: 'v1' },
  { kind: 'runtime', version: 'draft:abc', specRef: 'draft' },
  { kind: 'runtime', version: null, specRef: undefined },
  { kind: null, version: undefined, specRef: undefined },
])('a $kind session with version $version sends specRef $specRef', async ({ kind, version, specRef }) => {
  deps.sessionKind = async () => kind;
  deps.installedVersion = () => version;
  const request = { ...turn, prompt: 'Hello' };
  const device = specRef === undefined ? { toolRelay: true } : { toolRelay: true, specRef };
  // Strict equality also rejects a specRef key that is present but undefined.
  expect(await bridge.prepareInvoke(request)).toStrictEqual({ ...request, device });
});

describe('agent tool calls', () => {
  test('run with their turn’s allow-list, and duplicates are ignored', async () => {
    expect(await answerTo('1')).toEqual({ ...turn, callId: '1', ok: true, value: 'value' });
    expect(deps.runToolCall).toHaveBeenCalledWith({
      ...turn,
      operation: 'plants',
      params: { a: 1 },
      allowed: ['plants'],
    });
    await bridge.intercept(turn, call('1'));
    // With call 1 these make 512 remembered ids, exactly the cap, so nothing is evicted and the
    // next repeat of 1 is still ignored.
    await Promise.all(Array.from({ length: 511 }, (_, at) => bridge.intercept(turn, call(`x${at}`))));
    await bridge.intercept(turn, call('1'));
    await vi.waitFor(() => expect(answers).toHaveLength(512));
    // The 513th id pushes out the oldest, 1, so that call runs and is answered again.
    await answerTo('one more, which makes room for the first');
    await answerTo('1');
  });

  test('run again if delivering the result failed', async () => {
    const { answer } = deps;
    deps.answer = async () => Promise.reject(new Error('offline'));
    await bridge.intercept(turn, call('1'));
    // The bridge forgets the id before it warns, so after the warning the same call can be
    // retried.
    await vi.waitFor(() => expect(deps.warn).toHaveBeenCalled());
    deps.answer = answer;
    await answerTo('1');
  });

  const oversized =
    'The operation returned too much data (977 KB) to hand to the agent. Ask for less — filter, page, or summarize.';
  // Size is counted in UTF-8 bytes of the JSON, quotes included. The largest value is 999,998 + 2
  // = 1,000,000 bytes and passes. In the larger one é takes two bytes: 999,997 + 2 + 2 =
  // 1,000,001, which rounds to 977 KB.
  test.each([
    ['nothing', async () => undefined, { ok: true, value: null }],
    ['the largest value', async () => 'x'.repeat(DEVICE_TOOL_RESULT_MAX_BYTES - 2), { ok: true }],
    [
      'a larger one',
      async () => `${'x'.repeat(DEVICE_TOOL_RESULT_MAX_BYTES - 3)}é`,
      { ok: false, error: oversized, code: 'result_too_large' },
    ],
    [
      'a long failure',
      () => Promise.reject(Object.assign(new Error('x'.repeat(5000)), { code: 'invalid_params' })),
      { ok: false, error: 'x'.repeat(2000), code: 'invalid_params' },
    ],
    [
      'a wordless failure',
      () => Promise.reject(new Error('')),
      { ok: false, error: "The operation failed on the user's device.", code: 'device_tool_error' },
    ],
  ])('get a result for %s', async (_name, run, answer) => {
    deps.runToolCall = run;
    expect(await answerTo('1')).toMatchObject(answer);
  });
});

test('forwards a rename only if the local session accepted it', async () => {
  const renamed = event({ type: 'session-renamed', name: 'Plants' });
  expect(await bridge.intercept(turn, renamed)).toBe(false);
  deps.renameLocalSession = async () => false;
  expect(await bridge.intercept(turn, renamed)).toBe(true);
  // A rename that throws is still forwarded, unlike one that resolves to false.
  deps.renameLocalSession = async () => Promise.reject(new Error('locked'));
  expect(await bridge.intercept(turn, renamed)).toBe(false);
  expect(await bridge.intercept(turn, event({ type: 'assistant-text', text: '' }))).toBe(false);
});
