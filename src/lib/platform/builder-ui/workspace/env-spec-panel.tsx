// The read-only view of an app's sandbox environment, for administrators in debug mode.
import type { ReactNode } from 'react';
import { useTranslations } from 'use-intl';
import type { EnvSpec } from '#platform/dsl/env-spec.ts';
import { SettingsHint, SettingsNotice } from '#platform/ui-kit/controls/settings-kit.tsx';
import { EmptyText, PanelCaption } from '#platform/ui-kit/controls/shell-parts.tsx';
import { Pill } from '#platform/ui-kit/controls/status.tsx';
import { TimeText } from '#platform/ui-kit/controls/time-text.tsx';
import type { EnvBuildStatus } from '#rarezaz/shared/app-console.ts';
import { useEnvSpec } from './use-env-spec.ts';

export interface EnvSpecPanelProps {
  readonly appId: string;
  /** Any value; a change reloads the panel. */
  readonly refreshTick: unknown;
}

/** "sha256:" and twelve hex digits. */
const DIGEST_PREFIX_LENGTH = 19;

export function EnvSpecPanel({ appId, refreshTick }: EnvSpecPanelProps): ReactNode {
  const t = useTranslations('runtime');
  const { spec, status, isLoading, error } = useEnvSpec(appId, refreshTick);
  if (isLoading && !spec) return <EmptyText>{t('loadingEnvSpec')}</EmptyText>;
  if (error !== null) return <SettingsNotice className="p-5">{t('envSpec.errorPrefix', { error })}</SettingsNotice>;
  if (!spec) return null;
  return (
    <div className="flex select-text flex-col gap-4 p-5 text-[12px]">
      <header>
        <div className="flex items-center gap-2">
          <h2 className="font-bold text-[13px]">{t('envSpec.sandboxEnvironment')}</h2>
          {status && <EnvBuildStatusBadge status={status} />}
        </div>
        <SettingsHint className="mt-1">
          {t.rich('envSpec.readOnlyHint', { code: text => <code className="font-mono">{text}</code> })}
        </SettingsHint>
      </header>
      <EnvSection>
        <EnvFieldRow label={t('envSpec.envSpecId')} value={spec.envSpecId} />
        <EnvFieldRow label={t('envSpec.updated')} value={<TimeText value={spec.updatedAt} />} />
      </EnvSection>
      <ImageSection image={spec.image} />
      <RuntimeSection runtime={spec.runtime} />
      {status?.state === 'failed' && <BuildFailure status={status} />}
    </div>
  );
}

const BUILD_STATE_CLASSES: Readonly<Record<EnvBuildStatus['state'], string>> = {
  idle: 'text-shell-muted',
  // The shell palette has no blue.
  building: 'text-[light-dark(#1d4ed8,#93c5fd)]',
  ready: 'text-shell-ok',
  failed: 'text-shell-danger',
};

export function EnvBuildStatusBadge({ status }: { readonly status: EnvBuildStatus }): ReactNode {
  const t = useTranslations('runtime.envSpec.status');
  return (
    <Pill
      title={t('driverTooltip', { driver: status.driver })}
      className={`font-mono ${BUILD_STATE_CLASSES[status.state]}`}
    >
      {t(status.state)}
    </Pill>
  );
}

function ImageSection({ image }: Pick<EnvSpec, 'image'>): ReactNode {
  const t = useTranslations('runtime.envSpec');
  const setup = image.setup.trim() ? <pre className="whitespace-pre-wrap">{image.setup}</pre> : t('setupEmpty');
  return (
    <EnvSection title={t('image')}>
      <EnvFieldRow label={t('base')} value={`${image.baseKey} @ ${image.baseDigest.slice(0, DIGEST_PREFIX_LENGTH)}…`} />
      <EnvFieldRow label={t('setupScript')} value={setup} />
    </EnvSection>
  );
}

function RuntimeSection({ runtime }: Pick<EnvSpec, 'runtime'>): ReactNode {
  const t = useTranslations('runtime.envSpec');
  const { lifecycle, network, limits, mounts, binaryAllowlist, secretsRefs } = runtime;
  const hosts = 'allowlist' in network && network.allowlist?.length > 0 ? ` (${network.allowlist.join(', ')})` : '';
  const persistence = t(mounts.workspace.persistent ? 'workspacePersistent' : 'workspaceEphemeral');
  return (
    <EnvSection title={t('runtime')}>
      <EnvFieldRow label={t('startOnAppOpen')} value={String(lifecycle.startOnAppOpen)} />
      <EnvFieldRow label={t('network')} value={network.mode + hosts} />
      <EnvFieldRow
        label={t('limits')}
        value={`cpu ${limits.cpu} · mem ${limits.memory} · pids ${limits.pids} · ${limits.walltimeSec}s wallclock`}
      />
      <EnvFieldRow label={t('mounts')} value={`workspace ${persistence} · tmpfs ${mounts.tmp.sizeMb}m`} />
      {binaryAllowlist.length > 0 && <EnvFieldRow label={t('binaries')} value={binaryAllowlist.join(', ')} />}
      {secretsRefs.length > 0 && <EnvFieldRow label={t('secrets')} value={secretsRefs.join(', ')} />}
    </EnvSection>
  );
}

function BuildFailure({ status }: { readonly status: EnvBuildStatus }): ReactNode {
  const t = useTranslations('runtime.envSpec');
  return (
    <div className="flex flex-col gap-1 rounded-xl border border-shell-danger/30 bg-shell-danger/8 p-3 text-shell-danger">
      <p className="font-semibold">{t('buildFailed')}</p>
      <p className="wrap-anywhere font-mono">{status.error}</p>
      {status.logs && (
        <details>
          <summary>{t('buildLogs')}</summary>
          <pre className="mt-1 max-h-64 overflow-auto font-mono text-shell-fg">{status.logs}</pre>
        </details>
      )}
    </div>
  );
}

function EnvSection({ title, children }: { readonly title?: string; readonly children: ReactNode }): ReactNode {
  return (
    <section>
      {title && <PanelCaption className="mb-1.5 border-b pb-1">{title}</PanelCaption>}
      <dl className="flex flex-col gap-1.5">{children}</dl>
    </section>
  );
}

function EnvFieldRow({ label, value }: { readonly label: string; readonly value: ReactNode }): ReactNode {
  return (
    <div className="flex items-baseline gap-2">
      <dt className="w-32 shrink-0 text-[11.5px] text-shell-muted">{label}</dt>
      <dd className="wrap-anywhere min-w-0 flex-1 font-mono">{value}</dd>
    </div>
  );
}
