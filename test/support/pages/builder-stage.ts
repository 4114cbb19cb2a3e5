import { EMPTY_TOKEN_STATS, type OpenedBuilder } from '#rarezaz/shared/builder.ts';
import type { BuilderEvent } from '#rarezaz/shared/stream-relay.ts';
import { FULL_SAMPLE } from '#test/documents/preview-samples.ts';
import { appSpec } from '../data/platform-data.ts';
import type * as BuilderPage from './builder-page.tsx';
import { openTestPage, type Tested } from './page.ts';

export interface BuilderWindow {
  readonly tested: Tested<typeof BuilderPage>;
}
declare const window: BuilderWindow;

export type BuilderStage = Awaited<ReturnType<typeof openBuilderStage>>;

/** The real Builder screen in a browser page, over a scripted host. */
export async function openBuilderStage() {
  const { page, close } = await openTestPage('builder-page');
  await page.evaluate(() => window.tested.render(window.tested.createElement(window.tested.Window)));

  /** A string makes the channel reject with that message. */
  const answer = (channel: string, reply: unknown) =>
    page.evaluate(({ channel, reply }) => window.tested.answer(channel, reply), { channel, reply });

  const setSignedIn = (loggedIn: boolean) =>
    page.evaluate(
      loggedIn =>
        window.tested.bridge.emit('cloud:changed', { baseUrl: 'https://kivo.test', loggedIn, upgradeRequired: false }),
      loggedIn,
    );

  /** Sets the reply to `builder.open`. */
  const setOpened = (appId: string, fields: Partial<OpenedBuilder> = {}) =>
    answer('builder.open', {
      app: { id: appId, name: `App ${appId}`, provenance: 'own', compatible: true, minHostVersion: '9.1.0' },
      withheld: [],
      spec: appSpec({ pages: { main: { type: 'Page', children: [] } } }),
      ...{ target: 'web', landingUrl: `https://kivo.test/apps/${appId}`, builderSession: { id: 'first' } },
      ...{ modelTier: null, liveTurnActive: false, initialMessages: [], initialTokenStats: EMPTY_TOKEN_STATS },
      viewer: { id: 'device', name: 'Ada', avatar: null },
      ...{ previewSessionId: 'preview', previewInitialState: {}, ...fields },
    });

  for (const channel of ['builder.sessions.list', 'cloud.apps.list', 'apps.reconcile']) await answer(channel, []);
  await answer('builder.tokenUsage', 'offline');
  await answer('builder.previewSpec', { withheld: [] });
  await answer('cloud.tierAccess', { tiers: [], creditBalanceMicro: 0 });
  await setSignedIn(true);

  return {
    page,
    close,
    answer,
    setSignedIn,
    setOpened,

    /** Mounts a fresh screen, given an unused app id, and forgets the host calls so far. */
    async open(appId: string, fields?: Partial<OpenedBuilder>): Promise<void> {
      await setOpened(appId, fields);
      await page.evaluate(appId => {
        window.tested.bridge.calls.length = 0;
        location.hash = `/build/${appId}`;
      }, appId);
      await page.waitForFunction(() => window.tested.bridge.calls.some(([channel]) => channel === 'builder.open'));
    },

    /** The requests sent on a channel. */
    requests: (channel: string) =>
      page.evaluate(
        channel => window.tested.bridge.calls.filter(([name]) => name === channel).map(([, request]) => request),
        channel,
      ),

    /** Waits until a turn is running, then sends it these events. */
    async emit(...events: readonly BuilderEvent[]): Promise<void> {
      await page.getByPlaceholder('Building…').waitFor({ state: 'attached' });
      await page.evaluate(events => window.tested.emitTurnEvents(...events), events);
    },
  };
}

/** The input of a `propose_designs` call whose options are named after `round`. */
export const designProposals = (round: string) => ({
  archetype: 'dashboard',
  preview: FULL_SAMPLE,
  options: ['A', 'B', 'C'].map(id => ({ id, name: `${round} ${id}`, signature: 'Plain', design: 'swiss' })),
  recommended: 'B',
});
