import { Eye, GitFork, type LucideIcon, Radio } from 'lucide-react';
import { type ReactNode, useContext } from 'react';
import { useTranslations } from 'use-intl';
import type { AppRecord } from '#rarezaz/shared/app-console.ts';
import { PublicSharingContext } from './availability.ts';

export function AppStatsGrid({ app }: { readonly app: AppRecord }): ReactNode {
  const t = useTranslations('console.detail.overview');
  const hasPublicSharing = useContext(PublicSharingContext);
  return (
    <dl className="grid auto-cols-fr grid-flow-col gap-3">
      <StatTile icon={Eye} label={t('views')} value={app.viewCount} />
      {hasPublicSharing && <StatTile icon={GitFork} label={t('remixes')} value={app.forkCount} />}
      <StatTile icon={Radio} label={t('status')} text={t(app.published ? 'live' : 'draft')} />
    </dl>
  );
}

interface StatTileProps {
  readonly icon: LucideIcon;
  readonly label: string;
  readonly value?: number;
  readonly text?: string;
}

function StatTile({ icon: Icon, label, value, text }: StatTileProps): ReactNode {
  return (
    <div className="rounded-[14px] border bg-shell-surface px-4 py-3">
      <dt className="flex items-center gap-1.5 text-[11.5px] text-shell-muted">
        <Icon size={13} />
        {label}
      </dt>
      <dd className="mt-1 font-bold text-[20px] tabular-nums">{text ?? value}</dd>
    </div>
  );
}
