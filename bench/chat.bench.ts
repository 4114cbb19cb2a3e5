import type { AgentMessage } from '#platform/runtime/state/store.ts';
import { interceptAgentTurns } from '#test/support/pages/agent-stream.ts';
import type * as AppPage from '#test/support/pages/app-page.tsx';
import { openAppStage } from '#test/support/pages/app-stage.ts';
import { longestFrameMs } from './support/longest-frame.ts';
import { type Figure, medianOf } from './support/measure.ts';

declare const window: { tested: typeof AppPage };

const SECTION = `## Findings

Three notes mention **the launch**, and \`notes.md\` links to [the plan](https://example.test/plan).

- The first draft is due on 14 March
- Nobody has taken the Japanese texts yet

| Note | Open points |
| --- | --- |
| Kick-off | 2 |

`;
const REPLY = SECTION.repeat(12);
const CHARACTERS_PER_EVENT = 20;

const history = Array.from({ length: 200 }, (_, n): AgentMessage => {
  const author =
    n % 2 ? ({ role: 'assistant', kind: 'assistant-text' } as const) : ({ role: 'user', kind: 'user-text' } as const);
  return { id: `${n}`, ...author, text: n % 2 ? SECTION.repeat(2) : `Question ${n}`, status: 'done' };
});

export default async function bench(): Promise<Figure[]> {
  const stage = await openAppStage();
  try {
    const { page } = stage;
    const turns = await interceptAgentTurns(page);
    const children = [{ type: 'ChatPanel', agent: 'helper', height: 'lg' }];
    await stage.show({ pages: { home: { type: 'Page', children } } }, { sessionId: 'chat' });

    // A message can't be parsed without reading its text, so count the reads.
    const textReads = await page.evaluateHandle(history => {
      const reads = { count: 0 };
      const counted = history.map(message => ({
        ...message,
        get text() {
          reads.count++;
          return message.text;
        },
      }));
      window.tested.storeOf('chat')?.setMessages(counted);
      return reads;
    }, history);
    const readCount = () => textReads.evaluate(({ count }) => count);
    await page.getByText('Question 198').waitFor();
    const firstReads = await readCount();

    const streamReply = async () => {
      await page.keyboard.press('Enter');
      for (let end = 0; end < REPLY.length; end += CHARACTERS_PER_EVENT) {
        await turns.send({ type: 'assistant-text', text: REPLY.slice(0, end) });
      }
      await turns.send({ type: 'done' });
    };
    const longestFrame = await medianOf(
      async () => {
        await page.getByRole('textbox').fill('And now?');
        return longestFrameMs(page, streamReply);
      },
      { rounds: 5, warmUp: 1 },
    );
    return [
      { name: 'longest frame while a reply streams into 200 messages', measured: longestFrame, limit: 50, unit: 'ms' },
      { name: 'renders of each finished message', measured: (await readCount()) / firstReads, limit: 1, unit: 'times' },
    ];
  } finally {
    await stage.close();
  }
}
