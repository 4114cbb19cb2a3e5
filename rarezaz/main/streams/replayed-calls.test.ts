import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AgentStreamItem } from '#platform/runtime/transport/transport.ts';
import { ANSWER_MS, ReplayedCalls } from './replayed-calls.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const item = (type: string, callId = '') => ({ ev: { type, callId }, seq: 0 }) as unknown as AgentStreamItem;
const call = (id: string) => item('device-tool-call', id);

test.each([
  { name: 'the only call', events: [item('tool-use'), call('a')], runs: ['a'] },
  { name: 'a call that was answered', events: [item('tool-use'), call('a'), item('tool-result')], runs: [] },
  {
    name: 'the latest call, after some progress',
    events: [item('tool-use'), call('a'), item('tool-result'), item('tool-use'), call('b'), item('progress')],
    runs: ['b'],
  },
  {
    name: 'two calls at once, of which one was answered',
    events: [item('tool-use'), item('tool-use'), call('a'), call('b'), item('tool-result')],
    runs: ['a', 'b'],
  },
  { name: 'a call of a turn that was stopped', events: [item('tool-use'), call('a'), item('error')], runs: [] },
])('$name: runs $runs, however slowly the replay arrives', ({ events, runs }) => {
  const run: string[] = [];
  const calls = new ReplayedCalls(({ ev }) => run.push((ev as unknown as { callId: string }).callId));
  const passed = events.filter(event => {
    vi.advanceTimersByTime(ANSWER_MS / 2);
    return !calls.hold(event);
  });
  expect(passed).toEqual(events.filter(({ ev }) => (ev.type as string) !== 'device-tool-call'));
  expect([run, calls.hold(item('session-renamed'))]).toEqual([[], true]);
  vi.advanceTimersByTime(ANSWER_MS);
  expect(run).toEqual(runs);
  // Once the agent has waited for a call, the turn is live.
  const isReplay = runs.length === 0;
  expect([call('c'), item('session-renamed')].map(event => calls.hold(event))).toEqual([isReplay, isReplay]);
});

test('a call whose answer waits to be read by a busy host does not run again', () => {
  const run = vi.fn();
  const calls = new ReplayedCalls(run);
  calls.hold(call('a'));
  // Overdue timers fire once before the host reads on.
  vi.advanceTimersToNextTimer();
  calls.hold(item('tool-result'));
  vi.advanceTimersByTime(ANSWER_MS);
  expect(run).not.toHaveBeenCalled();
});
