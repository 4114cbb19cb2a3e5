import { Ellipsis, ExternalLink, Globe, Play } from 'lucide-react';
import type { ReactNode } from 'react';
import { useTranslations } from 'use-intl';
import { debugModeMenuItems, useDebugMode } from '#platform/ui-kit/controls/debug-mode.tsx';
import { ShellButton } from '#platform/ui-kit/controls/shell-button.tsx';
import { ShellDropdownMenu, type ShellMenuItem } from '#platform/ui-kit/controls/shell-dropdown-menu.tsx';
import { Pill } from '#platform/ui-kit/controls/status.tsx';
import { BackTitleBar, TitleBarGroup, TitleSeparator } from '#platform/ui-kit/controls/title-bar.tsx';
import { AppIcon } from '#platform/ui-kit/icons/app-icon.tsx';
import type { AppRecord } from '#rarezaz/shared/app-console.ts';
import type { OpenedBuilder } from '#rarezaz/shared/builder.ts';
import { tellHost } from '#rarezaz/shared/invoke-host.ts';
import { type RunAction, RunButton } from './preview/run-button.tsx';

export interface BuilderTitleBarProps {
  readonly opened: OpenedBuilder;
  /** Undefined until the workspace has loaded. */
  readonly app: AppRecord | undefined;
  readonly run: RunAction;
  readonly webBuilderUrl: string;
  readonly isAdmin: boolean;
  readonly onBack: () => void;
  /** The workspace tabs. */
  readonly children: ReactNode;
}

export function BuilderTitleBar(props: BuilderTitleBarProps): ReactNode {
  const { opened, app, run, webBuilderUrl, isAdmin, onBack, children } = props;
  const t = useTranslations('rarezaz.builder');
  const name = app?.name || opened.app.name || t('untitled');
  const isWebApp = opened.target === 'web';
  const runLabel = isWebApp ? t('openWeb') : t('run');
  const debugItems = debugModeMenuItems(isAdmin, useDebugMode());
  const openInBrowser = (url: string) => () => tellHost('shell.openExternal', { url });
  const moreItems: ShellMenuItem[] = [
    { label: t('openBuilderWeb'), icon: <ExternalLink size={14} />, onSelect: openInBrowser(webBuilderUrl) },
    { label: t('openWeb'), icon: <Globe size={14} />, onSelect: openInBrowser(opened.landingUrl) },
    ...(isAdmin ? [{ kind: 'separator' } as const, ...debugItems] : []),
  ];
  return (
    // In a narrow or zoomed window the tabs take a second line.
    <BackTitleBar
      label={t('myApps')}
      onBack={onBack}
      className="max-[700px]:h-auto max-[700px]:flex-wrap max-[700px]:py-2"
    >
      <TitleSeparator />
      <AppIcon
        name={name}
        imageUrl={app?.iconImageUrl}
        emoji={app?.iconEmoji}
        className="size-5"
        rounded="rounded-[6px]"
        textClassName="text-[11px]"
      />
      <h1 title={name} className="min-w-0 truncate font-semibold text-[13px] max-[700px]:flex-1">
        {name}
      </h1>
      <Pill className="max-[900px]:hidden">{isWebApp ? t('targetWeb') : t('targetRarezaz')}</Pill>
      <TitleBarGroup className="mx-auto max-[700px]:order-last max-[700px]:w-full max-[700px]:overflow-x-auto">
        {children}
      </TitleBarGroup>
      <TitleBarGroup>
        <RunButton run={run} variant="accent" title={runLabel}>
          {isWebApp ? <Globe size={13} /> : <Play size={12} fill="currentColor" />}
          <span className="max-[900px]:sr-only">{runLabel}</span>
        </RunButton>
        <ShellDropdownMenu
          items={moreItems}
          width={240}
          trigger={button => (
            <ShellButton variant="ghost" iconOnly aria-label={t('more')} title={t('more')} {...button}>
              <Ellipsis size={16} />
            </ShellButton>
          )}
        />
      </TitleBarGroup>
    </BackTitleBar>
  );
}
