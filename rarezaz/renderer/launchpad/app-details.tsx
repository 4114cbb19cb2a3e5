import type { ReactNode } from 'react';
import { useTranslations } from 'use-intl';
import { useUiLocale } from '#i18n/use-ui-locale.ts';
import { DetailRow, PanelCaption } from '#platform/ui-kit/controls/shell-parts.tsx';
import { formatDate } from '#platform/ui-kit/format/format-date.ts';
import type { InstalledApp } from '#rarezaz/shared/installed-app.ts';
import { isRunnable, type LauncherRow, versionDetail } from './launcher-rows.ts';

const PROVENANCES = ['own', 'reviewed', 'unreviewed', 'local'] as const;

export function AppDetails({ row }: { readonly row: LauncherRow }): ReactNode {
  const t = useTranslations('rarezaz.launcher');
  const tAbility = useTranslations('rarezaz.installQuestion.ability');
  const locale = useUiLocale();
  const { installed } = row;

  function describeSource({ provenance, author }: InstalledApp): string {
    // A newer service may report a provenance that has no text here. It must not look trusted.
    const source = t(`provenance.${PROVENANCES.find(known => known === provenance) ?? 'unreviewed'}`);
    return author?.username ? `${source} · @${author.username}` : source;
  }

  return (
    <div>
      <PanelCaption className="mb-1.5">{t('details.title')}</PanelCaption>
      <dl className="grid grid-cols-[auto_minmax(0,1fr)] gap-x-3 gap-y-1">
        <DetailRow label={t('details.version')}>{t(versionDetail(row))}</DetailRow>
        <DetailRow label={t('details.source')}>
          {installed ? describeSource(installed) : t('details.sourceCloud')}
        </DetailRow>
        <DetailRow label={t('details.installedAt')}>
          {installed ? formatDate(installed.installedAt, locale) : '—'}
        </DetailRow>
        <DetailRow label={t('details.permissions')}>
          {installed?.abilities.map(ability => tAbility(ability)).join(' · ') ?? '—'}
        </DetailRow>
        {isRunnable(row) && (
          <DetailRow label={t('launcherStub.detail')}>
            {t(installed?.launcherPath ? 'launcherStub.detailOn' : 'launcherStub.detailOff')}
          </DetailRow>
        )}
      </dl>
    </div>
  );
}
