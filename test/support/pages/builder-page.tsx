// The window of `window-page.tsx`, plus what a test of the Builder screen needs in the page.
import type { ReactNode } from 'react';
import { IntlProvider } from 'use-intl';
import en from '#messages/en.json' with { type: 'json' };
import { DesignBoard, type DesignBoardProps } from '#platform/builder-ui/proposals/design-board.tsx';
import { StaticAppPreview, type StaticAppPreviewProps } from '#platform/builder-ui/proposals/static-app-preview.tsx';
import type { BuilderEvent } from '#rarezaz/shared/stream-relay.ts';
import { answer, bridge } from './window-page.tsx';

export { setDebugMode } from '#platform/ui-kit/controls/debug-mode.tsx';
export { stashNewAppPrompt } from '#platform/ui-kit/new-app-prompt.ts';
export * from './window-page.tsx';

const id = 'turn';
let seq = 0;
answer('stream.start', { id });

/** Sends events to the open Builder stream. "done" and "error" also end it. */
export function emitTurnEvents(...events: readonly BuilderEvent[]): void {
  for (const ev of events) {
    bridge.emit('stream:frame', { id, kind: 'builder', item: { ev, seq: seq++ } });
    if (ev.type === 'done' || ev.type === 'error') bridge.emit('stream:frame', { id, kind: 'end' });
  }
}

export const staticPreview = (props: Omit<StaticAppPreviewProps, 'appId'>): ReactNode => (
  <IntlProvider locale="en" messages={en}>
    <StaticAppPreview appId="preview" {...props} />
  </IntlProvider>
);

export const designBoard = (props: DesignBoardProps): ReactNode => (
  <IntlProvider locale="en" messages={en}>
    <DesignBoard {...props} />
  </IntlProvider>
);
