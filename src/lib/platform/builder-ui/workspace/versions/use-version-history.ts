import { useCallback, useRef, useState } from 'react';
import { useTranslations } from 'use-intl';
import { requestApp } from '#platform/builder-ui/api/app-api.ts';
import { mergeById } from '#platform/builder-ui/api/service-copy.ts';
import type { AppVersion, VersionPage } from '#rarezaz/shared/app-console.ts';

export const VERSION_PAGE_SIZE = 10;

export interface VersionHistory {
  /** Newest first. Null until the first page has arrived. */
  readonly versions: readonly AppVersion[] | null;
  readonly hasMore: boolean;
  readonly loadingMore: boolean;
  readonly loadError: string | null;
  /** Replaces the list with the first page. */
  readonly refresh: () => Promise<void>;
  readonly loadMore: () => Promise<void>;
}

export function useVersionHistory(appId: string): VersionHistory {
  const t = useTranslations('builder.versionPop');
  const [loaded, setLoaded] = useState<VersionPage | null>(null);
  const [loadingMore, setLoadingMore] = useState(false);
  const [hasFailed, setHasFailed] = useState(false);
  // The page request in flight. A refresh supersedes it, so that an older page is never appended to a newer list.
  const inFlight = useRef<Promise<unknown> | null>(null);

  const load = useCallback(
    async (shown?: VersionPage) => {
      const query = new URLSearchParams({ limit: String(VERSION_PAGE_SIZE) });
      if (shown) query.set('before', String(shown.nextBefore));
      const request = requestApp<VersionPage>(appId, 'GET', `/versions?${query}`);
      inFlight.current = request;
      setLoadingMore(shown !== undefined);
      const reply = await request;
      if (inFlight.current !== request) return;
      inFlight.current = null;
      setLoadingMore(false);
      const { versions, nextBefore = null } = reply.ok ? reply.body : {};
      setHasFailed(!versions);
      if (versions) setLoaded({ versions: mergeById(shown?.versions ?? [], versions), nextBefore });
    },
    [appId],
  );

  const hasMore = loaded?.nextBefore != null;
  return {
    versions: loaded?.versions ?? null,
    hasMore,
    loadingMore,
    loadError: hasFailed ? t('loadFailed') : null,
    refresh: useCallback(() => load(), [load]),
    async loadMore() {
      if (hasMore && !inFlight.current) await load(loaded);
    },
  };
}
