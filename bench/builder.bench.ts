import type { BuilderEvent } from '#rarezaz/shared/stream-relay.ts';
import { type BuilderWindow, designProposals, openBuilderStage } from '#test/support/pages/builder-stage.ts';
import { type Bench, median } from './support/measure.ts';

declare const window: BuilderWindow;

const SENTENCE = 'The list now shows the newest entries first, and finished ones move to the end. ';
const ROUNDS = 5;

/** 100 exchanges, each with text and tool steps. Every tenth reply, including the last, also proposes designs. */
const HISTORY = Array.from({ length: 100 }, (_, n) => [
  { id: `prompt-${n}`, role: 'user', text: SENTENCE },
  {
    id: `reply-${n}`,
    role: 'assistant',
    blocks: [
      { kind: 'thinking', text: SENTENCE, durationMs: 4000 },
      ...['get_spec', 'add_collection', 'add_page'].map(name => ({ kind: 'tool', name, input: { name: 'entries' } })),
      ...(n % 10 === 9 ? [{ kind: 'tool', name: 'propose_designs', input: designProposals(`Round ${n}`) }] : []),
      { kind: 'text', text: SENTENCE.repeat(3) },
    ],
  },
]).flat();

/** 2,000 events: 20 sections of thinking, text and tool steps, with a new round of proposals halfway. */
const REPLY: BuilderEvent[] = Array.from({ length: 20 }, (_, section) => {
  const growing = (type: string) =>
    Array.from({ length: 45 }, (_, n) => ({ type, text: `${section} ${SENTENCE.repeat(12).slice(0, 20 * (n + 1))}` }));
  const calls = Array.from({ length: 5 }, (_, n) => [
    section === 10 && n === 0
      ? { type: 'tool-use', name: 'propose_designs', input: designProposals('Newest') }
      : { type: 'tool-use', name: 'add_component', input: { component: { type: 'Table' } } },
    { type: 'tool-result', content: 'ok' },
  ]);
  return [...growing('thinking'), ...growing('assistant-text'), ...calls.flat()];
}).flat();

/**
 * Runs in the page. Emits one event every 2 ms, and measures frames and the time from a key press to the next frame.
 */
async function streamAndMeasure(events: readonly BuilderEvent[]): Promise<{ frame: number; key: number }> {
  const longest = { frame: 0, key: 0 };
  let keyPressedAt: number | undefined;
  const onKey = ({ timeStamp }: Event) => {
    keyPressedAt ??= timeStamp;
  };
  addEventListener('keydown', onKey);
  const start = await new Promise(requestAnimationFrame);
  let sent = 0;
  const timer = setInterval(() => {
    const due = Math.min(events.length, Math.floor((performance.now() - start) / 2));
    window.tested.emitTurnEvents(...events.slice(sent, due));
    sent = due;
  }, 2);
  for (let last = start; sent < events.length; ) {
    const now = await new Promise(requestAnimationFrame);
    longest.frame = Math.max(longest.frame, now - last);
    if (keyPressedAt !== undefined) longest.key = Math.max(longest.key, performance.now() - keyPressedAt);
    [last, keyPressedAt] = [now, undefined];
  }
  clearInterval(timer);
  removeEventListener('keydown', onKey);
  return longest;
}

const bench: Bench = async () => {
  const stage = await openBuilderStage();
  try {
    const composer = stage.page.getByLabel('Describe the app or the next change…');
    const results = [];
    for (let round = 0; round < ROUNDS; round++) {
      await stage.open(`round-${round}`, { initialMessages: HISTORY });
      await stage.page.getByRole('heading', { name: `App round-${round}` }).waitFor();
      await composer.fill('Go on');
      await composer.press('Enter');
      await stage.emit();
      // Copied into the page beforehand: that takes a long frame of its own.
      const reply = await stage.page.evaluateHandle(events => events, REPLY);
      const [result] = await Promise.all([
        stage.page.evaluate(streamAndMeasure, reply),
        stage.page.keyboard.type(SENTENCE, { delay: 40 }),
      ]);
      await stage.emit({ type: 'done' });
      results.push(result);
    }
    const [frame, key] = [median(results.map(each => each.frame)), median(results.map(each => each.key))];
    return [
      { name: 'longest frame, 2,000 events into 200 messages', measured: frame, limit: 50, unit: 'ms' },
      { name: 'longest wait from a key press to a frame meanwhile', measured: key, limit: 50, unit: 'ms' },
    ];
  } finally {
    await stage.close();
  }
};

export default bench;
