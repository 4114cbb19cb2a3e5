// The service's product events, sent to the PostHog capture API.
import { getRequestCookie } from '#infra/request-context.ts';
import { DEFAULT_CLOUD_BASE_URL } from '#rarezaz/shared/product.ts';
import { GUEST_COOKIE } from '../auth/request-identity.ts';

export interface AnalyticsEvent {
  readonly distinctId: string | null;
  readonly event: string;
  readonly properties?: Readonly<Record<string, unknown>>;
}

const DEFAULT_HOST = `${DEFAULT_CLOUD_BASE_URL}/ingest`;

/** The guest cookie ties a signed-out visitor's server events to the events of their browser. */
export const getServerDistinctId = (userId?: string): string | null => userId || getRequestCookie(GUEST_COOKIE) || null;

/** Fire and forget: never throws or retries. Does nothing without a project key or a distinct id. */
export function safeCapture(
  { distinctId, event, properties = {} }: AnalyticsEvent,
  { now = new Date(), fetch = globalThis.fetch } = {},
): void {
  const { KIVO_ANALYTICS_KEY: key, KIVO_ANALYTICS_HOST: host } = process.env;
  if (!distinctId || !key) return;
  const send = async () => {
    const reply = await fetch(`${host || DEFAULT_HOST}/i/v0/e/`, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ api_key: key, event, distinct_id: distinctId, properties, timestamp: now.toISOString() }),
    });
    // An unread body would hold on to its connection.
    await reply.body?.cancel();
  };
  send().catch(error => console.warn(`[posthog] capture(${event}) failed:`, error));
}
