import { useEffect, useState } from 'react';
import { useTranslations } from 'use-intl';
import { requestApp, writeApp } from '#platform/builder-ui/api/app-api.ts';
import { mergeById, useServiceCopy } from '#platform/builder-ui/api/service-copy.ts';
import { useBusy } from '#platform/ui-kit/hooks/use-busy.ts';
import { copyToClipboard } from '#platform/ui-kit/hooks/use-copy.ts';
import type { ShareLink, ShareTtl } from '#rarezaz/shared/app-console.ts';

export interface ShareLinks {
  readonly isLoading: boolean;
  /** Newest first. Null until loaded. */
  readonly links: readonly ShareLink[] | null;
  readonly error: string | null;
  readonly isCreating: boolean;
  /** The link that was copied last. */
  readonly copiedId: string | null;
  /** Creates a link and copies it. */
  readonly create: (ttl: ShareTtl) => void;
  readonly copy: (link: ShareLink) => void;
  readonly revoke: (link: ShareLink) => void;
}

/** Remount for another app. */
export function useShareLinks(appId: string): ShareLinks {
  const t = useTranslations();
  const [links, list] = useServiceCopy<readonly ShareLink[]>();
  const [isLoading, setIsLoading] = useState(true);
  const [error, setError] = useState<string | null>(null);
  const [isCreating, whileCreating] = useBusy();
  const [copiedId, setCopiedId] = useState<string | null>(null);

  useEffect(() => {
    setError(null);
    const show = list.startLoad();
    void requestApp<{ links: readonly ShareLink[] }>(appId, 'GET', '/share').then(reply => {
      if (reply.ok && reply.body.links) show(reply.body.links);
      else setError(t('builder.share.couldNotLoad'));
      setIsLoading(false);
    });
  }, [appId, list, t]);

  function copy({ id, url }: ShareLink): void {
    if (!url) return;
    void copyToClipboard(url);
    setCopiedId(id);
  }

  async function create(ttl: ShareTtl): Promise<void> {
    setError(null);
    const reply = await requestApp<ShareLink>(appId, 'POST', '/share', { ttl });
    if (reply.ok) {
      const link = reply.body as ShareLink;
      // Ahead of the same link from the list, which lacks its URL.
      void list.change(listed => mergeById([link], listed ?? []));
      copy(link);
    } else if (reply.status !== null) {
      setError(reply.error || t('builder.share.couldNotCreate'));
    }
  }

  async function revoke({ id }: ShareLink): Promise<void> {
    setError(null);
    const revocation = writeApp(appId, 'DELETE', `/share/${encodeURIComponent(id)}`);
    const result = await list.change(listed => listed?.filter(link => link.id !== id) ?? null, revocation);
    if (result !== true) setError(t('console.detail.members.errors.generic'));
  }

  return {
    isLoading,
    links,
    error,
    isCreating,
    copiedId,
    create: ttl => whileCreating(() => create(ttl)),
    copy,
    revoke,
  };
}
