/*
 * Drives the chat panel in a browser page. `showChat` stages an app with one panel, `send` types a
 * prompt, and `turns` plays the agent: it records the requests and streams the events a test hands
 * it. One page and one interceptor serve the whole file, so recorded requests add up from test to
 * test.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { AgentMessage } from '#platform/runtime/state/store.ts';
import { seriousAccessibilityFindings } from '#test/support/pages/accessibility.ts';
import { type AgentStream, interceptAgentTurns } from '#test/support/pages/agent-stream.ts';
import type { StagedAppProps } from '#test/support/pages/app-page.tsx';
import { type AppStage, openAppStage } from '#test/support/pages/app-stage.ts';
import { stopClock } from '#test/support/pages/page.ts';

let stage: AppStage;
let turns: AgentStream;
beforeAll(async () => {
  stage = await openAppStage();
  turns = await interceptAgentTurns(stage.page);
});
afterAll(() => stage.close());

/**
 * `more` adds to the panel's node and `props` to the staged app. The `checker` agent is there to
 * show what the panel does with a subagent's messages.
 */
const showChat = (more = {}, props: Partial<StagedAppProps> = {}) =>
  stage.show(
    {
      agents: { helper: { mode: 'main' }, checker: { mode: 'sub' } },
      pages: { home: { type: 'Page', children: [{ type: 'ChatPanel', agent: 'helper', ...more }] } },
    },
    props,
  );
/**
 * Locators are made on each call, because `stage` is set only once `beforeAll` has run.
 */
const log = () => stage.page.getByRole('log');
const composer = () => stage.page.getByRole('textbox');
const lastRequest = async () => (await turns.requests()).at(-1);
/**
 * `fill` replaces what is in the box and waits until it is enabled, so a new prompt can follow
 * directly after the end of a turn.
 */
async function send(text: string): Promise<void> {
  await composer().fill(text);
  await composer().press('Enter');
}
/**
 * The id doubles as the text, so `reply('Old')` shows up as "Old" in the log.
 */
const reply = (id: string, more: Partial<AgentMessage> = {}): AgentMessage => ({
  id,
  role: 'assistant',
  kind: 'assistant-text',
  text: id,
  status: 'done',
  ...more,
});

// `Secret` comes from the subagent and must not appear in the log.
test('a turn streams into the log, which follows it, and the composer gets the focus back', async () => {
  const initialMessages = [
    reply('Secret', { agentName: 'checker' }),
    reply('Old', { tools: [{ name: 'a' }, { name: 'b', isError: true }] }),
  ];
  await showChat({ allowedOperations: ['read'] }, { initialMessages });
  await send('  Hi ');
  await expect.poll(() => log().textContent()).toBe('Assistant:OldabYou:HiAssistant:…');
  expect(await lastRequest()).toMatchObject({ agentName: 'helper', prompt: 'Hi', allowedOperations: ['read'] });
  // While the turn runs, the composer is locked and already emptied.
  expect([await composer().isDisabled(), await composer().inputValue()]).toEqual([true, '']);

  // Forty paragraphs make the log overflow, so that following it can be seen. The end holds raw
  // HTML and a script link, which must give no picture and a harmless `#`.
  const text = `${'line\n\n'.repeat(40)}**end** <img src=x> [link](javascript:alert(1))`;
  await turns.send({ type: 'thinking', text: 'Hm' }, { type: 'assistant-text', text });
  // The bold word is near the end of the text, so once it is there the long reply has been drawn.
  await log().locator('strong').waitFor();
  expect(await log().textContent()).toContain('HiAssistant:💭Done thinking');
  expect([await log().locator('img').count(), await log().getByRole('link').getAttribute('href')]).toEqual([0, '#']);
  // Scroll positions can be fractional, hence less than one pixel from the bottom instead of
  // exactly zero.
  expect(await log().evaluate(box => box.scrollHeight - box.scrollTop - box.clientHeight)).toBeLessThan(1);

  await turns.send({ type: 'done' });
  await expect.poll(() => composer().evaluate(input => input === document.activeElement)).toBe(true);
});

test("a reply shows only the app's own files as pictures, and loads nothing else", async () => {
  const own = '/api/apps/app/file/1';
  const others = ['https://x.test/?notes=secret', '//x.test/1', '/api/apps/other/file/1'];
  const requests: string[] = [];
  stage.page.on('request', request => requests.push(request.url()));
  const pictureOf = (url: string) => `![Sun](${url})`;
  // A picture inside a link must not load either; its alt text becomes the link's text.
  const linked = `[${pictureOf('https://x.test/2')}](https://x.test/page)`;
  const text = [...[own, ...others, 'data:image/png;base64,AA'].map(pictureOf), linked].join(' ');
  await showChat({}, { initialMessages: [reply('a', { text })] });
  const pictures = log().locator('img');
  await pictures.waitFor();
  expect([await pictures.count(), await pictures.getAttribute('src')]).toEqual([1, own]);
  // The `data:` picture is missing from this list: it becomes neither a picture nor a link.
  expect(await log().getByRole('link').allTextContents()).toEqual([...others, 'Sun']);
  // The page's own scripts load on first use, and the session before may still be saved.
  const isExpected = (url: string) => [own, '.js', '/state'].some(end => url.endsWith(end));
  expect(requests.filter(url => !isExpected(url))).toEqual([]);
});

test('only the text that is still streaming is busy for screen readers', async () => {
  await showChat();
  await send('Hi');
  const busy = () => log().locator('[aria-busy=true]').allTextContents();
  await turns.send({ type: 'assistant-text', text: 'One moment' });
  await expect.poll(busy).toEqual(['One moment']);
  // A tool call ends the text before it, although the turn itself is still running.
  await turns.send({ type: 'tool-use', name: 'find' });
  await expect.poll(busy).toEqual([]);
  await turns.send({ type: 'done' });
});

test('blank text, Shift+Enter and the Enter of an IME send nothing; a suggestion sends its label', async () => {
  await showChat({ suggestions: [{ label: 'Sum {{ 1 + 1 }}' }] });
  expect(await seriousAccessibilityFindings(stage.page)).toEqual([]);
  // Earlier tests have sent requests too, so only those after this count belong to the test.
  const before = (await turns.requests()).length;
  await send('  ');
  await composer().fill('a');
  await composer().press('Shift+Enter');
  // Playwright's keyboard can't compose text, so the DevTools protocol starts a composition. The
  // Enter that follows falls within it and must not send.
  const ime = await stage.page.context().newCDPSession(stage.page);
  await ime.send('Input.imeSetComposition', { text: '京', selectionStart: 1, selectionEnd: 1 });
  await composer().press('Enter');
  expect(await composer().inputValue()).toMatch(/^a\n京/);

  await stage.page.getByRole('button', { name: 'Sum 2' }).click();
  // The label's expression is evaluated first, so the prompt reads `Sum 2`. It is the only
  // request, which covers the blank text and both kinds of Enter as well.
  expect((await turns.requests()).slice(before).map(({ prompt }) => prompt)).toEqual(['Sum 2']);
  expect(await composer().inputValue()).toBe('');
});

test('a half-typed question is there again after a look at another page', async () => {
  const pages = {
    home: { type: 'Page' as const, children: [{ type: 'ChatPanel', agent: 'helper' }] },
    other: { type: 'Page' as const, children: [] },
  };
  await stage.show({ agents: { helper: { mode: 'main' } }, pages });
  await composer().fill('How ma');
  await stage.setState('__page', 'other');
  // Makes sure the composer has really left the page, so the text can't simply have survived in
  // the element.
  await composer().waitFor({ state: 'detached' });
  await stage.setState('__page', 'home');
  expect(await composer().inputValue()).toBe('How ma');
});

test('a read-only page, or one without a session, sends nothing and keeps the text', async () => {
  const before = (await turns.requests()).length;
  const sendIn = async (runtime: { readOnly: true } | { sessionId: undefined }) => {
    const node = { type: 'ChatPanel', agent: 'helper' };
    await stage.show({ pages: { home: { type: 'Page', children: [] } } }, { overridden: { node, runtime } });
    await send('Hi');
    // The attempt must leave the composer usable; only then are its text and the number of
    // requests compared.
    await expect.poll(() => composer().isEnabled()).toBe(true);
    expect([await composer().inputValue(), (await turns.requests()).length]).toEqual(['Hi', before]);
  };
  await sendIn({ readOnly: true });
  await stage.page.getByText('This is a read-only shared page').waitFor();

  // Listening starts before the sending, or the warning could be over before anyone waits for it.
  const warning = stage.page.waitForEvent('console', message => message.text().includes('no sessionId'));
  await sendIn({ sessionId: undefined });
  expect((await warning).type()).toBe('warning');
});

test('a busy agent shows a toast and leaves the text; other outcomes notify a user who is away', async () => {
  // The handle refers to the live array in the page, so titles added later are seen when it is
  // read at the end. With `hasFocus` returning false the user counts as away, and the fake
  // `Notification` records titles instead of showing them.
  const titles = await stage.page.evaluateHandle(() => {
    const shown: string[] = [];
    document.hasFocus = () => false;
    class Notification {
      static permission = 'granted';
      constructor(title: string) {
        shown.push(title);
      }
    }
    Object.assign(window, { Notification });
    return shown;
  });
  await showChat();
  for (const event of [
    { type: 'error', message: 'agent_busy' },
    { type: 'error', message: 'x' },
    { type: 'done' },
  ] as const) {
    await send('Hi');
    await turns.send(event);
    // Only the busy case has a toast to check and keeps the prompt in the composer.
    if (event.message !== 'agent_busy') continue;
    await stage.page.getByText('Agent is still running').waitFor();
    expect(await composer().inputValue()).toBe('Hi');
  }
  // Three turns but two titles: the busy one notifies nobody.
  await expect.poll(() => titles.jsonValue()).toEqual(["The AI run didn't finish", 'AI reply is ready']);
  expect(await log().textContent()).toContain('Error: x');
});

test('the agent rail shows progress notes for a while, and opens the transcripts at the pointer', async () => {
  // With the clock stopped, the notes age only through `runFor`.
  await stopClock(stage.page);
  const initialMessages = [
    reply('One', { agentName: 'checker' }),
    reply('Two', { agentName: 'checker', role: 'user' }),
  ];
  await showChat({}, { showAgentRail: true, initialMessages });
  await send('Hi');
  const statuses = ['1', '2', '3', '4', '5', '6'].map(status => ({ type: 'progress' as const, status }));
  await turns.send({ type: 'tool-use', name: 'mcp__kivo__find' }, ...statuses);
  const notes = () => stage.page.locator('[aria-live=polite] p').allTextContents();
  // Of six notes only the latest four are shown.
  await expect.poll(notes).toEqual(['3', '4', '5', '6']);
  await stage.page.clock.runFor(15_000);
  expect(await notes()).toHaveLength(4);
  // They are still there after 15 seconds and gone half a second later.
  await stage.page.clock.runFor(500);
  await expect.poll(notes).toEqual([]);
  await stage.page.clock.resume();

  const tab = stage.page.getByTitle('Inspect agent execution');
  expect(await tab.textContent()).toMatch(/^Agents\d+s$/);
  await tab.click({ position: { x: 5, y: 24 } });
  const panel = stage.page.getByRole('complementary', { name: 'Agent activity' });
  // The panel opens relative to the click: 24 pixels down the tab puts its top at 102.
  expect((await panel.boundingBox())?.y).toBe(96 + 24 - 18);
  // Each agent is listed with its role and message count. Unlike the log, the panel includes the
  // subagent, and the tool's name appears without its prefix.
  expect(await panel.textContent()).toContain('helpermain2 msgcheckersub2 msgYou:HiAssistant:findrunning · find');
  await panel.getByRole('button', { name: 'checker' }).click();
  // The message with the user role starts a second invocation.
  expect(await panel.locator('section').allTextContents()).toEqual([
    'Invocation #1Assistant:One',
    'Invocation #2You:Two',
  ]);
  await panel.getByRole('button', { name: 'Close' }).click();
  await turns.send({ type: 'done' });
  // The running seconds disappear from the tab once the turn is done.
  await expect.poll(() => tab.textContent()).toBe('Agents');
  expect(await notes()).toEqual([]);
});
