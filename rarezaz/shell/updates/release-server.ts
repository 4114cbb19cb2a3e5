import { readLimitedText } from '#infra/limited-body.ts';
import { netFetch } from '#infra/net-fetch.ts';
import { assertSecureUrl, FEED_FILE, type Release, readFeed } from './release-feed.ts';

const FEED_TIMEOUT_MS = 30_000;
const MAX_FEED_BYTES = 16 * 1024;
const MAX_REDIRECTS = 10;

export interface Offer {
  readonly release: Release;
  /** Downloads the release's image. The request starts with the iteration. */
  fetchImage(signal: AbortSignal): AsyncIterable<Uint8Array>;
}

/** Fetches and verifies the feed in the folder at `folderUrl`. */
export async function fetchOffer(folderUrl: string, publicKey: string): Promise<Offer> {
  const feedUrl = new URL(folderUrl);
  feedUrl.pathname = `${feedUrl.pathname.replace(/\/$/, '')}/${FEED_FILE}`;
  const { body } = await fetchSecurely(feedUrl, AbortSignal.timeout(FEED_TIMEOUT_MS));
  const release = readFeed((await readLimitedText(body, MAX_FEED_BYTES)).text, publicKey);
  return {
    release,
    async *fetchImage(signal) {
      yield* (await fetchSecurely(new URL(release.file, feedUrl), signal)).body ?? [];
    },
  };
}

/** Follows redirects manually, so that every hop is checked before it is requested. */
async function fetchSecurely(url: URL, signal: AbortSignal, redirectsLeft = MAX_REDIRECTS): Promise<Response> {
  assertSecureUrl(url);
  const response = await netFetch(url, { signal, redirect: 'manual' });
  if (response.ok) return response;
  await response.body?.cancel();
  const location = response.status < 400 && response.headers.get('location');
  if (!location || redirectsLeft === 0) throw new Error(`HTTP ${response.status} from ${url.origin}${url.pathname}`);
  return fetchSecurely(new URL(location, url), signal, redirectsLeft - 1);
}
