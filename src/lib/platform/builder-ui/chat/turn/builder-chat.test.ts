/*
 * Drives a BuilderChat through scripted streams on fake time and checks what it shows, which
 * requests it makes and when, and how it reports the end of each turn. A test hands `openChat`
 * lists of replies, which the fake transport uses up from the front, one for each call. The test
 * then sends prompts, moves the clock, and compares the chat's state with a log of timestamped
 * calls. Clock, page events and transport are all faked, so the order of sending, advancing and
 * asserting decides which retry or poll has already happened.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { BuilderTransport } from '#platform/builder-ui/builder-transport.ts';
import { TransportError } from '#platform/runtime/transport/transport.ts';
import type { BuilderTurnState, TokenStats } from '#rarezaz/shared/builder.ts';
import type { BuilderEvent, BuilderStreamItem } from '#rarezaz/shared/stream-relay.ts';
import { BuilderChat, type BuilderChatOptions } from './builder-chat.ts';
import { pageEnvironment } from './chat-environment.ts';
import { readChatHistory } from './chat-items.ts';

// Starting at 0 makes each timestamp in the call log the milliseconds since the test began, so
// "10000 invoke Build" reads as a resend after ten seconds.
beforeEach(() => void vi.useFakeTimers({ now: 0 }));
afterEach(() => {
  vi.useRealTimers();
  // The offline test replaces `navigator`, `window` and `document`. Left in place, they would leak
  // into the tests after it.
  vi.unstubAllGlobals();
});

/** What one stream does, in order. An error is thrown; "hang" waits for the abort and then ends without an error. */
type Script = readonly (BuilderEvent | Error | 'hang' | (() => void))[];

/**
 * Without a `seq` the event reaches the chat with sequence number null, which leaves it no
 * position to resume a lost stream from.
 */
const text = (text: string, seq?: number): BuilderEvent => ({ type: 'assistant-text', text, seq });
const done = { type: 'done' };
const asked = { type: 'ask-user-question', questionId: 'q', questions: [{ question: 'Name?', options: [] }], seq: 8 };
const offline = new TransportError('fetch failed');
const stats = (input: number, output: number, turns = 1) => ({ input, output, cacheRead: 0, cacheCreate: 0, turns });
/**
 * A live turn has only its prompt recorded, a finished one also has the reply "Stored". That text
 * differs from what the streams say, so a test can tell whether a message came from the history or
 * from the stream.
 */
const history = (prompt: string, live: boolean): BuilderTurnState => ({
  live,
  messages: [
    { id: 'u', role: 'user', text: prompt },
    ...(live ? [] : [{ id: 'a', role: 'assistant', text: 'Stored' }]),
  ],
});

interface Service {
  /** Replies in order. When a list runs out, streams are empty and the other calls fail. */
  invoke?: Script[];
  /**
   * Used for re-attaching to a turn. An empty script is a connection that opens and ends at once
   * without news.
   */
  subscribe?: Script[];
  /**
   * An error rejects the request, and a promise that stays pending stands for a service that
   * doesn't answer.
   */
  turnState?: (BuilderTurnState | Promise<never> | Error)[];
  tokenUsage?: TokenStats[];
}

/**
 * The lists are read from `service` at each call and shortened in place, so a test can still add
 * replies, or assign new lists, after the chat has been opened.
 */
function openChat(service: Service, overrides: Partial<BuilderChatOptions> = {}) {
  /** Every stream and turn-state request, with its time in ms. */
  const calls: string[] = [];
  // As a generator, it logs the call when the chat reads the first item, and runs each later step
  // only when the chat asks for the next one. A function step therefore sees the state after the
  // event before it has been handled.
  async function* play(call: string, script: Script = [], signal?: AbortSignal): AsyncGenerator<BuilderStreamItem> {
    calls.push(`${Date.now()} ${call}`);
    for (const step of script) {
      if (step instanceof Error) throw step;
      // The loop goes on after the abort, so an error placed behind "hang" is thrown as a result
      // of the cancel. Without one, the stream just ends.
      if (step === 'hang') await new Promise(resolve => signal?.addEventListener('abort', resolve));
      else if (typeof step === 'function') step();
      else yield { ev: step, seq: typeof step.seq === 'number' ? step.seq : null };
    }
  }
  const invoke = vi.fn<BuilderTransport['invoke']>((request, options) =>
    play(`invoke ${request.prompt}`, service.invoke?.shift(), options?.signal),
  );
  const transport: Partial<BuilderTransport> = {
    invoke,
    subscribe: (request, options) => play(`subscribe ${request.fromSeq}`, service.subscribe?.shift(), options?.signal),
    async turnState() {
      calls.push(`${Date.now()} turnState`);
      // An exhausted list counts as an unreachable service, not as an idle one. The difference
      // matters, because an idle service would settle what became of the turn.
      const reply = service.turnState?.shift() ?? offline;
      return reply instanceof Error ? Promise.reject(reply) : reply;
    },
    answerQuestion: async () => {},
    // By default the totals can't be fetched, so the chat adds up the usage reported by the turns
    // themselves.
    tokenUsage: async () => service.tokenUsage?.shift() ?? Promise.reject(offline),
  };
  const [onTurnEnd, notify] = [vi.fn(), vi.fn()];
  const options: BuilderChatOptions = {
    transport: transport as BuilderTransport,
    ...{ appId: 'app', sessionId: 's', modelTier: 'pro', initialMessages: [], liveTurnActive: false },
    // Returning the key itself lets assertions name the message that was chosen, independent of
    // its wording.
    translate: key => key,
    onTurnEnd,
    ...overrides,
  };
  // Everything but `notify` is the page's own environment, so its waiting runs on the faked
  // timers.
  const chat = new BuilderChat(() => options, { ...pageEnvironment, notify });
  // Does nothing unless `liveTurnActive` is overridden, in which case the chat starts to attach
  // before `openChat` returns.
  chat.open();
  return {
    chat,
    calls,
    invoke,
    onTurnEnd,
    reply: () => chat.getState().items.at(-1),
    outcomes: () => onTurnEnd.mock.calls.map(([end]) => end.outcome),
    notices: () => notify.mock.calls.map(([notice]) => notice.title),
  };
}

/**
 * With 0 ms it still lets pending promises and due timers run, which is enough for a stream that
 * doesn't wait.
 */
const advance = (ms = 0) => vi.advanceTimersByTimeAsync(ms);
/**
 * This also runs the ten-second countdown, so an armed resend will have fired afterwards. Tests
 * that look at the state before the resend use `advance` instead.
 */
const runToEnd = () => vi.runAllTimersAsync();
const said = (...texts: string[]) => texts.map(text => ({ kind: 'text', text }));

describe('a turn', () => {
  test('folds its events into one message and reports the rest', async () => {
    const callbacks = { onSpecUpdated: vi.fn(), onSessionRenamed: vi.fn(), onTurnDone: vi.fn() };
    const seen: unknown[] = [];
    // Each call records the state left by the step before it in the script: after the boot event
    // ['container', false, undefined], after the usage event [null, false, 5].
    const look = () => {
      const { bootPhase, compacting, liveTurn } = chat.getState();
      seen.push([bootPhase, compacting, liveTurn?.output]);
    };
    const questions = [{ question: 'Colour?', options: [{ label: 'Blue' }] }];
    const script: Script = [
      ...[{ type: 'boot', phase: 'container' }, look, { type: 'compacting' }, look],
      ...[{ type: 'usage', usage: { output_tokens: 5 } }, look],
      ...[text('Dropped'), { type: 'reattached' }, { type: 'thinking', text: 'Hm' }, text('He'), text('Hello')],
      ...[{ type: 'from-the-future' }, { type: 'assistant-text', text: 7 }, { type: 'constructor' }],
      { type: 'ask-user-question', questionId: 'q', questions: [...questions, null] },
      { type: 'question-answered', questionId: 'q', answers: { 'Colour?': 'Blue' } },
      { type: 'tool-use', name: 'add_page', input: { pageId: 'main' } },
      { type: 'tool-result', content: 'No', is_error: true },
      { type: 'spec-updated', spec: { pages: {} }, warnings: ['Empty'] },
      { type: 'session-renamed', name: 'Notes' },
      ...[{ type: 'result', usage: { input_tokens: 3 } }, look, done],
    ];
    const { chat, invoke, onTurnEnd, notices } = openChat({ invoke: [script] }, callbacks);
    const attachments = [{ id: 'f', name: 'a.png' }];
    // The third call is refused because `send` marks the chat as pending before it returns,
    // without waiting for the stream. The second shows that the prompt is trimmed.
    expect([chat.send('  '), chat.send(' Build ', attachments), chat.send('Too early')]).toEqual([false, true, false]);
    await runToEnd();

    expect(invoke.mock.calls.map(([request]) => request)).toEqual([
      { appId: 'app', sessionId: 's', prompt: 'Build', modelTier: 'pro', hotAttachments: attachments },
    ]);
    expect(chat.getState().items).toMatchObject([
      { role: 'user', text: 'Build', attachments },
      {
        status: 'done',
        blocks: [
          { kind: 'thinking', text: 'Hm' },
          { kind: 'text', text: 'Hello' },
          { kind: 'question', questions, status: 'answered', answers: { 'Colour?': 'Blue' } },
          { kind: 'tool', name: 'add_page', result: 'No', isError: true },
        ],
      },
    ]);
    // The last entry is undefined again because the result event ends the live usage count. Each
    // entry also shows that the boot phase and the compacting flag give way to the next event.
    expect(seen).toEqual([
      ['container', false, undefined],
      [null, true, undefined],
      [null, false, 5],
      [null, false, undefined],
    ]);
    expect(callbacks.onSpecUpdated).toHaveBeenCalledExactlyOnceWith({ pages: {} }, ['Empty']);
    expect(callbacks.onSessionRenamed).toHaveBeenCalledExactlyOnceWith('Notes');
    expect(callbacks.onTurnDone).toHaveBeenCalledOnce();
    expect(onTurnEnd).toHaveBeenCalledExactlyOnceWith({
      outcome: 'success',
      usage: { input_tokens: 3 },
      durationMs: 0,
    });
    expect(notices()).toEqual(['turnNotify.questionTitle', 'turnNotify.doneTitle']);
  });

  // Status 402 makes the service's answer a refusal, not a lost connection. Without a code the
  // chat shows the message itself.
  const refusal = (message: string, code?: string) => [new TransportError(message, { status: 402, code })];
  const paused = { type: 'error', message: 'Too long', code: 'wall_clock' };
  const maxTurns = { type: 'result', subtype: 'error_max_turns' };
  // The second case has both the special message and the credit code, and the message wins. In the
  // fourth, the later result event must not turn the paused outcome into a success.
  test.each<[Script, string, object]>([
    [refusal('No', 'insufficient_credits'), 'error_blocked', { errorMessage: 'chat.insufficientCredits' }],
    [refusal('ulvo_run_active', 'insufficient_credits'), 'error_blocked', { errorMessage: 'chat.ulvoActiveError' }],
    [refusal('Forbidden'), 'error_blocked', { status: 'error', errorMessage: 'Forbidden' }],
    [[paused, { type: 'result' }, done], 'error_paused', { status: 'error', stopReason: 'wall_clock' }],
    [[maxTurns, done], 'error_max_turns', { status: 'done', stopReason: 'max_turns' }],
  ])('case %# is neither reconciled nor resent', async (script, outcome, message) => {
    const { chat, calls, reply, outcomes } = openChat({ invoke: [script] });
    chat.send('Build');
    await runToEnd();
    // Running all timers would have fired a countdown, so the single call proves that none was
    // armed. Only the outcomes "error" and "error_network" arm it.
    expect([calls, outcomes()]).toEqual([['0 invoke Build'], [outcome]]);
    expect(reply()).toMatchObject(message);
  });

  // In the third case the stream has ended at 0 ms and the chat is waiting for its first
  // reconnection at 500 ms when the cancel arrives at 100 ms.
  test.each<[string, Script]>([
    ['ends without an error', [text('Half', 0), { type: 'usage', usage: {} }, 'hang']],
    ['throws', [text('Half', 0), 'hang', new DOMException('aborted', 'AbortError')]],
    ['was already lost', [text('Half', 0)]],
  ])('that is cancelled keeps its blocks and is never resent when its stream %s', async (_, script) => {
    // The prompt is recorded and the turn has stopped, but there is no reply. The history then has
    // nothing to put in place of the half reply, so the streamed blocks stay.
    const stopped = { ...history('Build', true), live: false };
    const { chat, calls, reply, outcomes } = openChat({ invoke: [script], turnState: [stopped] });
    chat.send('Build');
    await advance(100);
    chat.cancel();
    await runToEnd();
    // The cancel itself reports the first outcome. The chat then asks the service at once, learns
    // that it is idle, and reports the turn a second time.
    expect([calls, outcomes()]).toEqual([
      ['0 invoke Build', '100 turnState'],
      ['cancelled', 'reconciled'],
    ]);
    expect(reply()).toMatchObject({ status: 'done', blocks: said('Half') });
    expect(chat.getState()).toMatchObject({ pending: false, stillWorking: false, liveTurn: null });
  });

  test('that goes on in the service after a cancel shows its result between refused prompts', async () => {
    // The polls after the cancel use these up: the failure at 100 ms, a live turn at 3100 ms,
    // another when the refused third prompt restarts the polling at 3100 ms, and the last at 6100
    // ms.
    const turnState: Service['turnState'] = [offline, ...Array(3).fill(history('Build', true))];
    const busy = [new TransportError('Busy', { status: 409 })];
    const { chat, calls, outcomes } = openChat({ invoke: [busy, [text('Half', 0), 'hang'], busy], turnState });
    chat.send('Draw');
    await advance();
    chat.send('Build');
    await advance(100);
    chat.cancel();
    await advance(3000);
    // The failed poll at 100 ms says nothing, so it takes the one at 3100 ms to show that the
    // service is still working.
    expect(chat.getState()).toMatchObject({ pending: false, stillWorking: true });
    // A new prompt stops the polling for the cancelled turn. Since this one is refused, the chat
    // keeps the cancelled turn in mind and starts polling for it again.
    chat.send('In blue');
    await advance(3000);
    expect(chat.getState()).toMatchObject({ pending: false, stillWorking: true, items: { length: 6 } });
    // The list is empty by now, so the poll at 9100 ms gets this reply. Only the "Build" pair is
    // replaced by the record. The refused prompts on both sides are unknown to the service and
    // must survive.
    turnState.unshift(history('Build', false));
    await runToEnd();
    expect(chat.getState()).toMatchObject({
      stillWorking: false,
      items: [
        ...[{ text: 'Draw' }, { errorMessage: 'Busy' }],
        ...[{ text: 'Build' }, { blocks: said('Stored') }],
        ...[{ text: 'In blue' }, { errorMessage: 'Busy' }],
      ],
    });
    expect(outcomes()).toEqual(['error_blocked', 'cancelled', 'error_blocked', 'reconciled']);
    expect(calls.filter(call => call.includes('invoke'))).toHaveLength(3);
  });

  test('updates the token totals from the service, or from its own usage if that fails', async () => {
    const turn = [{ type: 'result', usage: { input_tokens: 7, output_tokens: 1 } }, done];
    const service = { invoke: [turn, turn, turn], tokenUsage: [stats(900, 160, 3), stats(900, 160, 3)] };
    const { chat } = openChat(service, { initialTokenStats: stats(400, 100, 2) });
    // Turn one: the totals grow from 400/100 to 900/160, so the last turn is 500/60. Turn two: the
    // totals haven't moved, so its own usage 7/1 is shown. Turn three: the request fails, and 7/1
    // is added to give 907/161.
    for (const [tokenStats, lastTurn] of [
      [stats(900, 160, 3), stats(500, 60)],
      [stats(900, 160, 3), stats(7, 1)],
      [stats(907, 161, 4), stats(7, 1)],
    ]) {
      chat.send('Build');
      await runToEnd();
      expect(chat.getState()).toMatchObject({ tokenStats, lastTurn });
    }
  });
});

describe('the automatic resend', () => {
  const failed = [text('Try'), { type: 'error', message: 'Overloaded' }];

  test('fires once for each send, after ten seconds, into the same message', async () => {
    const { chat, calls, reply } = openChat({ invoke: [failed, [text('Again'), ...failed.slice(1)], failed, [done]] });
    chat.send('Build');
    await advance(3000);
    // The countdown shows 10 at once and drops by one each second, so it stands at 7 after three
    // seconds.
    expect(chat.getState().autoRetryIn).toBe(7);
    await runToEnd();
    expect(chat.getState()).toMatchObject({ autoRetryIn: null, items: [{}, { blocks: said('Try', 'Again') }] });
    // A new send may be resent once more, although the resend of the first prompt has been spent.
    chat.continueBuilding();
    await runToEnd();
    expect(calls).toEqual([
      '0 invoke Build',
      '10000 invoke Build',
      '10000 invoke chat.continuePrompt',
      '20000 invoke chat.continuePrompt',
    ]);
    // The exact comparison makes sure that no `errorMessage` of the first attempt is left on the
    // message once the resend has succeeded.
    expect(reply()).toEqual({ id: expect.any(String), role: 'assistant', status: 'done', blocks: said('Try') });
  });

  test.each<[string, (chat: BuilderChat) => void, string[]]>([
    ['its cancel link', chat => chat.cancelAutoRetry(), []],
    ['closing the chat', chat => chat.close(), []],
    ['a new prompt', chat => chat.send('Other'), ['3000 invoke Other']],
    ['a manual retry', chat => chat.retryMessage(chat.getState().items[1]?.id ?? ''), ['3000 invoke Build']],
  ])('is stopped by %s', async (_, act, laterCalls) => {
    const { chat, calls } = openChat({ invoke: [failed, [done]] });
    chat.send('Build');
    await advance(3000);
    act(chat);
    await runToEnd();
    expect([calls.slice(1), chat.getState().autoRetryIn]).toEqual([laterCalls, null]);
  });
});

describe('a lost connection', () => {
  // One round has six attempts, with waits of 500, 1000, 1500 and then three times 2000 ms. Each
  // asks for the turn's state before it subscribes. `start` is when the round begins, `seq` the
  // last event received.
  const round = (start: number, seq: number) =>
    [500, 1500, 3000, 5000, 7000, 9000].flatMap(at => ['turnState', `subscribe ${seq}`].map(c => `${start + at} ${c}`));
  const emptyRound = (): Script[] => Array(6).fill([]);
  // Six failures cover one round. Tests spread this array into their own list, because replies are
  // removed from the list they are given.
  const unreachable = Array(6).fill(offline);

  test('resubscribes from the last event with backoff, then takes the finished turn from the history', async () => {
    const { chat, calls, reply, outcomes } = openChat({
      invoke: [[text('A', 7)]],
      subscribe: [[offline]],
      turnState: [...unreachable, history('Build', false)],
    });
    chat.send('Build');
    await runToEnd();
    // After the sixth failed attempt the chat asks for the state once more, at 9000 ms, and that
    // answer decides whether the turn is finished, still live or lost.
    expect(calls).toEqual(['0 invoke Build', ...round(0, 7), '9000 turnState']);
    expect([outcomes(), reply()]).toMatchObject([['reconciled'], { id: 'a', blocks: said('Stored') }]);
  });

  test('keeps following a turn that is still live instead of sending the prompt again', async () => {
    const { chat, calls, reply, outcomes } = openChat({
      invoke: [[text('A', 7)]],
      subscribe: [...emptyRound(), [text('AB', 8)], [text('ABC', 9), { type: 'result' }, done, 'hang']],
      turnState: [...unreachable, ...Array(3).fill(history('Build', true))],
    });
    chat.send('Build');
    await runToEnd();
    // The first 13 calls are the invoke and the six pairs of the first round. A live turn opens a
    // second round, whose attempts are again 500 and then 1000 ms apart, the latter from sequence
    // number 8.
    expect(calls.slice(13)).toEqual([
      '9000 turnState',
      ...['9500 turnState', '9500 subscribe 7'],
      ...['10500 turnState', '10500 subscribe 8'],
    ]);
    expect([outcomes(), reply()]).toMatchObject([['success'], { status: 'done', blocks: said('ABC') }]);
  });

  test('follows a turn whose prompt the service has yet to record', async () => {
    // The last recorded prompt has no reply and isn't the one being sent, and an older "Build" has
    // the same text. Neither may be taken for the new turn.
    const messages = [...history('Build', false).messages, ...history('Unanswered', true).messages];
    const { chat, invoke } = openChat(
      {
        invoke: [[{ type: 'boot', phase: 'container', seq: 0 }]],
        subscribe: [[text('Built', 1), done]],
        turnState: [
          { live: true, messages },
          { live: false, messages: [...messages, ...history('Build', false).messages] },
        ],
      },
      { initialMessages: messages },
    );
    chat.send('Build');
    await runToEnd();
    expect(invoke).toHaveBeenCalledOnce();
    // The three messages from the start are skipped. "Stored" in place of "Built" shows that the
    // chat read the history again after the stream had ended.
    expect(chat.getState().items.slice(3)).toMatchObject([{ text: 'Build' }, { blocks: said('Stored') }]);
  });

  test('replays a live turn without sequence numbers from its start, without duplicating blocks', async () => {
    const { chat, calls, reply } = openChat({
      invoke: [[text('A'), text('B')]],
      subscribe: [[text('A', 0), text('B', 1), done]],
      turnState: [history('Build', true)],
    });
    chat.send('Build');
    await runToEnd();
    // Without a sequence number to resume from, the chat asks for the state at once instead of
    // after 500 ms, and then subscribes from -1, the start of the turn.
    expect(calls).toEqual(['0 invoke Build', '0 turnState', '500 turnState', '500 subscribe -1']);
    expect(reply()).toMatchObject({ blocks: said('A', 'B') });
  });

  test.each([
    ['is still running', history('Build', true), ['19500 turnState', '19500 subscribe 7'], 'success'],
    ['has finished', history('Build', false), [], 'reconciled'],
    ['is unknown to the service', history('Earlier', false), ['19000 invoke Build'], 'success'],
  ])('asks again before the resend: the turn %s', async (_, state, laterCalls, outcome) => {
    const ending = [{ type: 'result' }, done];
    const { chat, calls, reply, outcomes } = openChat({
      invoke: [[text('A', 7)], ending],
      subscribe: [...emptyRound(), ending],
      turnState: [...unreachable, offline, state],
    });
    chat.send('Build');
    await advance(9000);
    expect(reply()).toMatchObject({ status: 'error', errorMessage: 'chat.connectionLost' });
    await runToEnd();
    // The 14 skipped calls are the invoke, the round of 12 and the last question. Only a turn that
    // the service doesn't know leads to a second invoke.
    expect([calls.slice(14), outcomes()]).toEqual([
      ['19000 turnState', ...laterCalls],
      ['error_network', outcome],
    ]);
  });

  test("shows why a turn couldn't start, and doesn't take an earlier turn for it", async () => {
    const { chat, reply } = openChat({ invoke: [[offline]], turnState: [history('Earlier', false)] });
    chat.send('Build');
    // The turn is given up without any time passing, because the stream failed before its first
    // event and the service answers at once that it is idle.
    await advance();
    expect([reply(), chat.getState().autoRetryIn]).toMatchObject([{ errorMessage: 'fetch failed' }, 10]);
  });

  const booting = { type: 'boot', phase: 'container', seq: 0 };
  // The chat knew of two prompts, "Build" and "Go on", before it sent "Go on" again. A recorded
  // list equal to those two holds only the earlier one, so the turn is lost. A third entry is the
  // new prompt. In a history that was cut short, the count no longer helps and the last prompt
  // decides.
  test.each<[string, Script, string[], string]>([
    ['never reached the service', [offline], ['Build', 'Go on'], 'error_network'],
    ['was lost while its sandbox booted', [booting], ['Build', 'Go on'], 'error_network'],
    ['was answered meanwhile', [offline], ['Build', 'Go on', 'Go on'], 'reconciled'],
    ['was followed by another device', [booting], ['Build', 'Go on', 'Go on', 'In blue'], 'reconciled'],
    ['ends a shortened history', [offline], ['Go on'], 'reconciled'],
    ['is missing in a shortened history', [offline], ['Build'], 'error_network'],
  ])('tells a repeated prompt from the earlier one when it %s', async (_, script, recorded, outcome) => {
    const answered = (prompts: string[]) => prompts.flatMap(prompt => history(prompt, false).messages);
    const { chat, outcomes } = openChat(
      { invoke: [script], turnState: [{ live: false, messages: answered(recorded) }] },
      { initialMessages: answered(['Build', 'Go on']) },
    );
    chat.send('Go on');
    // Long enough for the first reconnection at 500 ms, which the booting cases need, and too
    // short for the resend.
    await advance(500);
    expect(outcomes()).toEqual([outcome]);
    // Four earlier messages plus the new pair make 6. The other device's pair, taken over from the
    // history, makes 8.
    expect(chat.getState().items).toHaveLength(recorded.includes('In blue') ? 8 : 6);
  });

  // While the turn is live, the history lacks the prompt in both cases, so the chat can only
  // follow the stream. Once the turn has ended, the history either has "Build", and the stored
  // reply is shown, or lacks it, and the prompt is sent again.
  test.each([
    ['its own, and boots slowly', ['Build'], 1, { blocks: said('Stored') }],
    ['a cancelled one', [], 2, { blocks: said('Again') }],
  ])('sends a prompt whose answer was lost only once, if the live turn is %s', async (_, prompts, times, message) => {
    const { messages } = history('Earlier', false);
    const recorded = [...messages, ...prompts.flatMap(prompt => history(prompt, false).messages)];
    const ended = { live: false, messages: recorded };
    const { chat, invoke, reply } = openChat(
      {
        invoke: [[offline], [text('Again'), done]],
        subscribe: [[booting], [text('Built', 1), done]],
        turnState: [...Array(3).fill({ live: true, messages }), offline, ended, ended],
      },
      { initialMessages: messages },
    );
    chat.send('Build');
    await runToEnd();
    expect(invoke).toHaveBeenCalledTimes(times);
    expect(reply()).toMatchObject(message);
  });

  test("keeps a prompt that may not have arrived when the chat is closed during another device's turn", async () => {
    const turnState = Array(2).fill({ live: true, messages: [] });
    const { chat } = openChat({ invoke: [[offline]], subscribe: [[text('Its reply', 0), 'hang']], turnState });
    chat.send('Build');
    await advance(500);
    chat.close();
    await runToEnd();
    // The stream that was followed doesn't prove that "Build" arrived. It stays unconfirmed, with
    // the number of earlier prompts, so that it can still be matched with the history later.
    expect(chat.getState().unconfirmedPrompt).toEqual({ text: 'Build', earlierPrompts: 0 });
  });

  const whole = [text('A', 0), text('B', 1)];
  test.each([
    ['fails', offline, 'error_network'],
    ['is refused', new TransportError('Signed out', { status: 401 }), 'error_blocked'],
  ])("doesn't resend while asking for the turn %s, and resumes it later", async (_, failure, outcome) => {
    // All eight are used up: six in the round, one at its end and one by the automatic resend. The
    // live state pushed below is therefore the first thing that the manual retry hears.
    const turnState: Service['turnState'] = Array(8).fill(failure);
    const subscribe = [...emptyRound(), [offline], [done]];
    const { chat, calls, invoke, reply, outcomes } = openChat({ invoke: [whole, whole], subscribe, turnState });
    chat.send('Build');
    await runToEnd();
    expect([outcomes(), reply()]).toMatchObject([['error_network', outcome], { errorMessage: failure.message }]);
    turnState.push(history('Build', true));
    // Even the refused resend leaves the lost turn remembered, so this retry resumes it from
    // sequence number 1 instead of invoking the prompt again.
    chat.retryMessage(reply()?.id ?? '');
    await advance(500);
    expect(reply()).toMatchObject({ status: 'streaming', blocks: said('A', 'B') });
    await runToEnd();
    expect([invoke.mock.calls.length, reply()]).toMatchObject([1, { status: 'done', blocks: said('A', 'B') }]);
    expect(calls.at(-1)).toMatch(/subscribe 1$/);
  });

  test("can be cancelled while the service doesn't answer", async () => {
    // The state request stays pending for good, so the cancel has to end the turn without waiting
    // for it.
    const { chat, outcomes } = openChat({ invoke: [[offline]], turnState: [new Promise(() => {})] });
    chat.send('Build');
    await advance(1000);
    chat.cancel();
    await advance();
    // Stops the polling for the cancelled turn, which would otherwise go on every three seconds,
    // since the service has no more replies.
    chat.close();
    expect(outcomes()).toEqual(['cancelled']);
  });

  test("waits while the page is offline, and doesn't count an attempt that failed because of it", async () => {
    const network = { onLine: true };
    const window = new EventTarget();
    vi.stubGlobal('navigator', network);
    vi.stubGlobal('window', window);
    vi.stubGlobal('document', new EventTarget());
    const goOffline = () => Object.assign(network, { onLine: false });
    // The page goes offline during the first subscription, at 500 ms, just before that attempt
    // fails.
    const { chat, calls } = openChat({ invoke: [[text('A', 7)]], subscribe: [[goOffline, offline]] });
    chat.send('Build');
    await advance(60_000);
    // Focus alone must not start an attempt while the page is still offline, so nothing is logged
    // at 60000 ms.
    window.dispatchEvent(new Event('focus'));
    await advance(40_000);
    network.onLine = true;
    window.dispatchEvent(new Event('online'));
    await advance(9000);
    // The clock stands at 100000 ms when the page is online again. A full round of six attempts
    // follows, so the one at 500 ms wasn't counted.
    expect(calls).toEqual([
      ...['0 invoke Build', '500 turnState', '500 subscribe 7'],
      ...round(100_000, 7),
      '109000 turnState',
    ]);
  });

  test('keeps the half reply of a turn that the service has lost, and sends its prompt again', async () => {
    // The turn isn't running and its prompt has no reply, so there is nothing left to wait for or
    // to read.
    const lost = { live: false, messages: history('Build', true).messages };
    const invoke = [[text('Half', 7), asked], [done]];
    const { chat, calls, reply } = openChat({ invoke, turnState: [lost, lost] });
    chat.send('Build');
    await advance(500);
    const blocks = [...said('Half'), { kind: 'question' }];
    expect(reply()).toMatchObject({ status: 'error', errorMessage: 'chat.connectionLost', blocks });
    await runToEnd();
    expect(calls.slice(1)).toEqual(['500 turnState', '10500 turnState', '10500 invoke Build']);
    // The open question belonged to the lost run and can no longer be answered, so the resend
    // drops it and keeps only the text.
    expect(reply()).toMatchObject({ status: 'done', blocks: said('Half') });
  });

  test("doesn't take the reply that failed for that of a retry which never arrived", async () => {
    const script = [text('Half', 7), { type: 'error', message: 'Overloaded' }];
    // The history holds the one "Build" of the failed run. That run has been confirmed, so the
    // resend expects one earlier prompt, and this record can't be its own.
    const { chat, reply } = openChat({ invoke: [script, [offline]], turnState: [history('Build', false)] });
    chat.send('Build');
    await runToEnd();
    expect(reply()).toMatchObject({ status: 'error', errorMessage: 'fetch failed', blocks: said('Half') });
  });

  test("shows another device's turn as a message of its own", async () => {
    const earlier = history('Go on', false).messages;
    // The sent prompt has been answered already, and a further turn is live. The chat has to
    // settle the first from the history and then attach to the second.
    const next = [...earlier, ...history('Build', false).messages, ...history('Go on', true).messages];
    const { chat, calls } = openChat(
      {
        invoke: [[text('Half', 7)]],
        subscribe: [[text('Its reply', 0), done]],
        turnState: [{ live: true, messages: next }],
      },
      { initialMessages: earlier },
    );
    chat.send('Build');
    await runToEnd();
    // The new turn is followed from -1. Continuing from 7, the position in the old stream, would
    // skip its first events.
    expect(calls.slice(1)).toEqual(['500 turnState', '500 subscribe -1']);
    expect(chat.getState().items.slice(2)).toMatchObject([
      ...[{ text: 'Build' }, { blocks: said('Stored') }],
      ...[{ text: 'Go on' }, { blocks: said('Its reply'), status: 'done' }],
    ]);
  });
});

describe('a turn that was running when the chat opened', () => {
  const whole = [text('Live', 0), { type: 'result', usage: { input_tokens: 7 } }, done];
  // These chats open without messages and so don't know the prompt of the live turn. In the last
  // case a retry would have nothing to send, so the placeholder is removed instead of being marked
  // as failed.
  test.each<[string, Service, string, object[]]>([
    ['is replayed', { subscribe: [whole] }, 'success', [{ status: 'done', blocks: said('Live') }]],
    [
      'is followed while the service reports it live',
      { subscribe: [[offline], whole], turnState: [history('Any', true)] },
      'success',
      [{ blocks: said('Live') }],
    ],
    [
      'is read from the history if it has just ended',
      { subscribe: [[done]], turnState: [history('Any', false)] },
      'reconciled',
      [{ text: 'Any' }, { blocks: said('Stored') }],
    ],
    ['leaves no placeholder if the service is gone', { subscribe: [[text('Live', 0)]] }, 'error_network', []],
  ])('%s, and reports its end once', async (_, service, outcome, items) => {
    const { chat, invoke, outcomes } = openChat(service, { liveTurnActive: true });
    expect(chat.getState()).toMatchObject({ pending: true, items: [{ status: 'streaming' }] });
    await runToEnd();
    expect(chat.getState()).toMatchObject({
      pending: false,
      items,
      tokenStats: { input: outcome === 'success' ? 7 : 0 },
    });
    expect([outcomes(), invoke.mock.calls]).toEqual([[outcome], []]);
  });
});

test('a turn that the service loses after the chat was opened can be retried', async () => {
  const { messages } = history('Build', true);
  const lost = { live: false, messages };
  const { chat, invoke, reply } = openChat(
    { subscribe: [[text('Half', 0)]], turnState: [lost, lost], invoke: [[done]] },
    { liveTurnActive: true, initialMessages: messages },
  );
  await runToEnd();
  // The text is the general error title, because the usual one for a lost connection would promise
  // a resend, which a turn found at opening doesn't get.
  expect(reply()).toMatchObject({ status: 'error', errorMessage: 'turnNotify.errorTitle', blocks: said('Half') });
  expect(invoke).not.toHaveBeenCalled();
  // Possible because the prompt was in the initial history. The service is asked first, and the
  // prompt goes out only after it has again reported the turn as lost.
  chat.retryMessage(reply()?.id ?? '');
  await runToEnd();
  expect(reply()).toMatchObject({ status: 'done', blocks: said('Half') });
  expect(invoke).toHaveBeenCalledOnce();
});

// If the history has "Build", the record replaces both the prompt and its placeholder. If it has
// only another prompt, "Build" stays with an error, so that the user can retry it.
test.each([
  ['its own', history('Build', false), [{ blocks: said('Stored') }]],
  ["another device's", history('Other', false), [{ text: 'Build' }, { errorMessage: 'turnNotify.errorTitle' }]],
])('a prompt that was not recorded when the chat opened stays if the live turn was %s', async (_, ended, items) => {
  const { chat, invoke } = openChat(
    { subscribe: [[text('Live', 0), done]], turnState: [ended] },
    { liveTurnActive: true, unrecordedPrompt: { text: 'Build', earlierPrompts: 0 } },
  );
  expect(chat.getState().items).toMatchObject([{ text: 'Build' }, { status: 'streaming' }]);
  await runToEnd();
  expect(chat.getState().items.slice(-items.length)).toMatchObject(items);
  expect(invoke).not.toHaveBeenCalled();
});

test('the history reads older messages without blocks, and skips what it does not understand', () => {
  // Without blocks, a message is rebuilt from its text followed by its tools. With blocks, the
  // text is ignored, so "New" doesn't appear, and the block of unknown kind is left out. An empty
  // attachment list is dropped as well.
  const messages = [
    { id: '1', role: 'user', text: 'Hi', attachments: [] },
    {
      id: '2',
      role: 'assistant',
      text: 'Old',
      tools: [
        { name: 'a', isError: false },
        { name: 'b', isError: true },
      ],
    },
    { id: '3', role: 'assistant', text: 'New', blocks: [{ kind: 'hologram' }, { kind: 'text', text: 'Block' }] },
    { id: '4', role: 'system' },
    null,
  ];
  const tools = [
    { kind: 'tool', name: 'a' },
    { kind: 'tool', name: 'b', isError: true },
  ];
  expect(readChatHistory(messages)).toEqual([
    { id: '1', role: 'user', text: 'Hi' },
    { id: '2', role: 'assistant', status: 'done', blocks: [...said('Old'), ...tools] },
    { id: '3', role: 'assistant', status: 'done', blocks: said('Block') },
  ]);
});

test('answering the question of a turn whose connection was lost resumes that turn', async () => {
  const service: Service = { invoke: [[asked]] };
  const { chat, reply, outcomes } = openChat(service);
  chat.send('Build');
  await runToEnd();
  // The first entry is the lost turn, the second its automatic resend, which couldn't reach the
  // service either. No countdown is left to interfere with the answer.
  expect(outcomes()).toEqual(['error_network', 'error_network']);

  const answers = { 'Name?': 'Errands' };
  service.turnState = [history('Build', true)];
  service.subscribe = [[{ type: 'question-answered', questionId: 'q', answers, seq: 9 }, done]];
  // Answering resumes the lost turn but doesn't mark the question itself. The status below comes
  // from the "question-answered" event of the resumed stream.
  await chat.answerQuestion('q', answers);
  await runToEnd();
  expect(reply()).toMatchObject({ status: 'done', blocks: [{ status: 'answered', answers }] });
});
