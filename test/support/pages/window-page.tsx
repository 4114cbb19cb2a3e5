// A window's real root over a host that a test plays.
import '#rarezaz/renderer/styles.css';
import type { ReactNode } from 'react';
import { IntlProvider } from 'use-intl';
import en from '#messages/en.json' with { type: 'json' };
import { AppRoot } from '#rarezaz/renderer/app-root.tsx';
import type { HostInfo } from '#rarezaz/shared/api.ts';
import { createScriptedBridge } from '#test/fakes/scripted-bridge.ts';

const replies = new Map<string, unknown>([
  ['apps.list', []],
  ['cloud.me', null],
  ['updater.state', { phase: 'unsupported', reason: 'unpackaged' }],
]);

/** From now on the host answers the channel so; a text is the message of a refusal. */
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
Object.assign(window, { kivoRarezaz: bridge });

const host = {
  hostVersion: '1.0.0',
  platform: 'linux',
  cloud: { baseUrl: 'https://kivo.test', loggedIn: false, upgradeRequired: false },
  accentColor: '#0a84ff',
} as HostInfo;

export const Window = (): ReactNode => (
  <IntlProvider locale="en" messages={en} timeZone="UTC">
    <AppRoot host={host} />
  </IntlProvider>
);
