// Looks up the coordinates of places in a Nominatim service. Results are cached in the database, and requests are
// rate-limited as the service's usage policy demands.
import { setTimeout as delay } from 'node:timers/promises';
import { eq } from 'drizzle-orm';
import { clamp } from '#base/clamp.ts';
import { TaskQueue } from '#base/keyed-queue.ts';
import { parseJson } from '#base/records.ts';
import { encodeUrlText } from '#base/url-text.ts';
import { DEFAULT_CLOUD_BASE_URL } from '#rarezaz/shared/product.ts';
import { db } from '../db/db.ts';
import { geocodeCache } from '../db/schema.ts';
import { type GeocodeMatch, isUnableToGeocodeBody, parseUpstream } from './upstream-answer.ts';

export interface GeocodeOptions {
  readonly limit?: number;
  readonly language?: string;
}

interface Upstream {
  readonly baseUrl: string;
  readonly key?: string | undefined;
  readonly provider: (typeof geocodeCache.$inferSelect)['provider'];
}

const DEFAULT_BASE_URL = 'https://nominatim.openstreetmap.org';
const USER_AGENT = `kivo-geocoder/1.0 (+${DEFAULT_CLOUD_BASE_URL})`;
/** The number of matches fetched and cached, so that one cache entry serves every limit. */
const MAX_LIMIT = 5;

export class Geocoder {
  readonly #requests = new TaskQueue();
  readonly #defaultBaseUrl: string;
  readonly #spacingMs: number;
  readonly #timeoutMs: number;
  /** On the monotonic clock. */
  #lastUpstreamAt = Number.NEGATIVE_INFINITY;

  constructor({ defaultBaseUrl = DEFAULT_BASE_URL, spacingMs = 1000, timeoutMs = 8000 } = {}) {
    this.#defaultBaseUrl = defaultBaseUrl;
    this.#spacingMs = spacingMs;
    this.#timeoutMs = timeoutMs;
  }

  async geocodePlace(text: string, options: GeocodeOptions = {}): Promise<GeocodeMatch[]> {
    const query = text.trim();
    if (query === '') return [];
    const limit = clamp(options.limit ?? 3, 1, MAX_LIMIT);
    const language = options.language?.trim() || 'en';
    const key = normalizeGeocodeKey(query, language);
    const matches = (await readCache(key)) ?? (await this.#queryUpstreams(key, query, language));
    return matches.slice(0, limit);
  }

  async #queryUpstreams(key: string, query: string, language: string): Promise<GeocodeMatch[]> {
    let failure: unknown;
    for (const upstream of this.#geocodeUpstreams()) {
      let matches: GeocodeMatch[];
      try {
        matches = await this.#query(upstream, query, language);
      } catch (error) {
        failure = error;
        continue;
      }
      await writeCache(key, matches, upstream.provider);
      return matches;
    }
    throw failure;
  }

  /** The configured service, then the public one. Only the first gets the key. */
  #geocodeUpstreams(): Upstream[] {
    const baseUrl = (process.env.GEOCODER_BASE_URL ?? this.#defaultBaseUrl).replace(/\/$/, '');
    if (baseUrl === this.#defaultBaseUrl) return [{ baseUrl, provider: 'nominatim' }];
    return [
      { baseUrl, key: process.env.GEOCODER_API_KEY?.trim(), provider: 'custom' },
      { baseUrl: this.#defaultBaseUrl, provider: 'nominatim-fallback' },
    ];
  }

  async #query({ baseUrl, key, provider }: Upstream, query: string, language: string): Promise<GeocodeMatch[]> {
    const queryString = `q=${encodeUrlText(query)}&limit=${MAX_LIMIT}&accept-language=${encodeURIComponent(language)}`;
    const withKey = key ? `&key=${encodeURIComponent(key)}` : '';
    const response = await this.#throttledFetch(`${baseUrl}/search?format=json&${queryString}${withKey}`);
    const { ok, status } = response;
    const body: unknown = await response.json().catch(error => {
      // An error response need not be JSON; its status is reported below.
      if (ok) throw error;
    });
    if ((ok || status === 404) && isUnableToGeocodeBody(body)) return [];
    if (!ok) throw new Error(`geocoder upstream ${provider} HTTP ${status}`);
    // An error can arrive with a 2xx status. Cached as an empty result, it would hide the place forever.
    if (!Array.isArray(body)) throw new Error(`geocoder upstream ${provider} answered no list of places`);
    return parseUpstream(body, MAX_LIMIT);
  }

  /** One request at a time, each starting at least `spacingMs` after the previous one. */
  #throttledFetch(url: string): Promise<Response> {
    return this.#requests.run(async () => {
      await delay(Math.max(0, this.#lastUpstreamAt + this.#spacingMs - performance.now()));
      this.#lastUpstreamAt = performance.now();
      const headers = { 'user-agent': USER_AGENT, accept: 'application/json' };
      return fetch(url, { headers, signal: AbortSignal.timeout(this.#timeoutMs) });
    });
  }
}

/** One instance per process, so that all callers share the rate limit. */
const geocoder = new Geocoder();

export const geocodePlace = (query: string, options?: GeocodeOptions): Promise<GeocodeMatch[]> =>
  geocoder.geocodePlace(query, options);

const normalizeGeocodeKey = (query: string, language: string) =>
  `${language.toLowerCase()}\n${query.toLowerCase().replace(/\s+/g, ' ')}`;

async function readCache(key: string): Promise<GeocodeMatch[] | undefined> {
  const row = await db.select().from(geocodeCache).where(eq(geocodeCache.key, key)).get();
  return parseJson(row?.results) as GeocodeMatch[] | undefined;
}

async function writeCache(key: string, matches: GeocodeMatch[], provider: Upstream['provider']): Promise<void> {
  const answer = { results: JSON.stringify(matches), createdAt: new Date() };
  await db
    .insert(geocodeCache)
    .values({ key, provider, ...answer })
    .onConflictDoUpdate({ target: geocodeCache.key, set: answer });
}
