import { useEffect, useState } from 'react';
import { useTranslations } from 'use-intl';
import { useBusy } from '#app-renderer/context/use-busy.ts';
import { requestApp, writeApp } from '#platform/builder-ui/api/app-api.ts';
import { useUndoableState, writeOptimistically } from '#platform/builder-ui/api/optimistic.ts';
import { copyToClipboard } from '#platform/ui-kit/hooks/use-copy.ts';
import type { ShareLink, ShareTtl } from '#rarezaz/shared/app-console.ts';

export interface ShareLinks {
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
  const [links, changeLinks] = useUndoableState<readonly ShareLink[]>();
  const [error, setError] = useState<string | null>(null);
  const [isCreating, whileCreating] = useBusy();
  const [copiedId, setCopiedId] = useState<string | null>(null);

  useEffect(() => {
    void requestApp<{ links: readonly ShareLink[] }>(appId, 'GET', '/share').then(reply => {
      const loaded = reply.ok && reply.body.links;
      // A link that was created meanwhile stays: only the reply that created it has its URL.
      if (loaded) changeLinks(created => mergeLinks(created ?? [], loaded));
      else setError(t('builder.share.couldNotLoad'));
    });
  }, [appId, changeLinks, t]);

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
      changeLinks(listed => mergeLinks([link], listed ?? []));
      copy(link);
    } else if (reply.status !== null) {
      setError(reply.error || t('builder.share.couldNotCreate'));
    }
  }

  function revoke({ id }: ShareLink): void {
    setError(null);
    void writeOptimistically({
      apply: () => changeLinks(listed => listed?.filter(link => link.id !== id) ?? null),
      send: () => writeApp(appId, 'DELETE', `/share/${encodeURIComponent(id)}`),
      onFailure: () => setError(t('console.detail.members.errors.generic')),
    });
  }

  return { links, error, isCreating, copiedId, create: ttl => whileCreating(() => create(ttl)), copy, revoke };
}

/** The list may already hold a new link, if the two requests overlapped. */
const mergeLinks = (created: readonly ShareLink[], listed: readonly ShareLink[]): readonly ShareLink[] => [
  ...created,
  ...listed.filter(({ id }) => !created.some(link => link.id === id)),
];
