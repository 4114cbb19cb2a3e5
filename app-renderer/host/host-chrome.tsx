import { type ReactNode, useState } from 'react';
import { useTranslations } from 'use-intl';
import type { HostChrome } from '#platform/runtime/react/runtime-hooks.ts';
import { DRAG_REGION_STYLE, NO_DRAG_STYLE } from '../widgets/drag-region.ts';
import { PanelHeader } from '../widgets/panel-header.tsx';
import { SmallTabs } from '../widgets/small-tabs.tsx';

export const hasHostToolbar = (chrome: HostChrome | undefined): boolean =>
  Boolean(chrome?.toolbarLeading || chrome?.toolbarTrailing);

interface HostChromeProps {
  readonly chrome: HostChrome;
}

/** Lays out the host's toolbar and inspector around a page that has no WindowShell. */
export function HostChromeFrame({ chrome, children }: HostChromeProps & { readonly children: ReactNode }): ReactNode {
  return (
    <div data-kivo-host-frame="" className="flex min-h-0 flex-1 flex-col">
      <HostToolbarStrip chrome={chrome} />
      <div className="flex min-h-0 flex-1">
        <div className="flex min-w-0 flex-1 flex-col overflow-y-auto [container-type:size]">{children}</div>
        {chrome.inspector && (
          <aside className="w-[300px] shrink-0 border-l bg-muted/40">
            <HostInspectorPanel chrome={chrome} />
          </aside>
        )}
      </div>
    </div>
  );
}

export function HostToolbarStrip({ chrome }: HostChromeProps): ReactNode {
  if (!hasHostToolbar(chrome)) return null;
  return (
    <div
      data-kivo-host-strip=""
      style={DRAG_REGION_STYLE}
      className="flex h-[38px] shrink-0 items-center gap-2 border-b bg-background pr-2 pl-[calc(var(--titlebar-inset,0px)+0.5rem)]"
    >
      {chrome.toolbarLeading && <div style={NO_DRAG_STYLE}>{chrome.toolbarLeading}</div>}
      {chrome.toolbarTrailing && (
        <div style={NO_DRAG_STYLE} className="ml-auto">
          {chrome.toolbarTrailing}
        </div>
      )}
    </div>
  );
}

interface HostInspectorPanelProps extends HostChromeProps {
  /** The app's own inspector, which shares the panel. */
  readonly appInspector?: ReactNode;
  readonly className?: string | undefined;
}

export function HostInspectorPanel({ chrome, appInspector, className = '' }: HostInspectorPanelProps): ReactNode {
  const t = useTranslations('runtime.agentInspector');
  const [tab, setTab] = useState<'activity' | 'app'>('activity');
  const { inspector, onInspectorClose } = chrome;
  return (
    <div data-kivo-host-inspector="" className={`flex h-full flex-col ${className}`}>
      <PanelHeader closeLabel={t('closeLabel')} onClose={onInspectorClose}>
        {appInspector ? (
          <SmallTabs tabs={{ activity: t('activity'), app: t('appInspectorTab') }} chosen={tab} onChoose={setTab} />
        ) : (
          <h2 className="font-semibold text-xs">{t('heading')}</h2>
        )}
      </PanelHeader>
      <div className="min-h-0 flex-1 overflow-y-auto">{appInspector && tab === 'app' ? appInspector : inspector}</div>
    </div>
  );
}
