// A window's real root view over a scripted host.
import '#rarezaz/renderer/styles.css';
import type { ReactNode } from 'react';
import { flushSync } from 'react-dom';
import { IntlProvider } from 'use-intl';
import en from '#messages/en.json' with { type: 'json' };
import { AppRoot } from '#rarezaz/renderer/app-root.tsx';
import { guardInput } from '#rarezaz/renderer/guard-input.ts';
import type { HostInfo } from '#rarezaz/shared/api.ts';
import { createScriptedBridge } from '#test/fakes/scripted-bridge.ts';

export { takeNewAppPrompt } from '#platform/ui-kit/new-app-prompt.ts';

const host = {
  hostVersion: '1.0.0',
  platform: 'linux',
  cloud: { baseUrl: 'https://kivo.test', loggedIn: false, upgradeRequired: false },
  accentColor: '#0a84ff',
  downloadPageUrl: 'https://kivo.test/download',
} as HostInfo;

const replies = new Map<string, unknown>([
  ['host.info', host],
  ['apps.list', []],
  ['apps.running', []],
  ['sessions.list', []],
  ['cloud.me', null],
  ['updater.state', { phase: 'unsupported', reason: 'unpackaged' }],
]);

guardInput();

/** Sets the host's reply for a channel; a string makes it reject with that message. */
export const answer = (channel: string, reply: unknown): void => void replies.set(channel, reply);

export const bridge = createScriptedBridge(
  new Proxy(
    {},
    {
      get: (_, channel: string) => () => {
        const reply = replies.get(channel) ?? { ok: true };
        return typeof reply === 'string' ? Promise.reject(new Error(reply)) : reply;
      },
    },
  ),
);
// An event has been rendered when `emit` returns, so that a test's next click doesn't reach the old screen.
const { emit } = bridge;
bridge.emit = (event, payload) => flushSync(() => emit(event, payload));
Object.assign(window, { kivoRarezaz: bridge });

export const Window = (): ReactNode => (
  <IntlProvider locale="en" messages={en} timeZone="UTC">
    <AppRoot host={host} />
  </IntlProvider>
);
