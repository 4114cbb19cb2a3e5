import { type CSSProperties, type ReactNode, useRef } from 'react';
import { flushSync } from 'react-dom';
import { useTranslations } from 'use-intl';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { useUiState } from '#app-renderer/context/ui-state.ts';
import { HostInspectorPanel, HostToolbarStrip } from '#app-renderer/host/host-chrome.tsx';
import { DRAG_REGION_STYLE } from '#app-renderer/widgets/drag-region.ts';
import { isOverlay, renderChildren } from '#app-renderer/widgets/render-children.tsx';
import { isBehaviorNode } from '#platform/dsl/components/catalog.ts';
import type { ComponentNode } from '#platform/dsl/components/node.ts';
import { useRuntime } from '#platform/runtime/react/runtime-hooks.ts';
import { CollapsedPanelRail, ResizableSidePanel } from './side-panel.tsx';

type WindowShellProps = ComponentRendererProps<'WindowShell'>;

/** Content of these types fills the content area, without padding. */
const FLUSH_CONTENT_TYPES: ReadonlySet<string> = new Set([
  'Table',
  'SplitPane',
  'EmptyState',
  'Map',
  'Textarea',
  'RichTextEditor',
  'ChatPanel',
]);

function isFlushContent(children: readonly ComponentNode[]): boolean {
  const inFlow = children.filter(child => !isBehaviorNode(child) && !isOverlay(child));
  return inFlow.length > 0 && inFlow.every(({ type }) => FLUSH_CONTENT_TYPES.has(type));
}

/** An open sidebar already leaves room for the window controls. */
const NO_TITLEBAR_INSET = { '--titlebar-inset': '0px' } as CSSProperties;

export function WindowShellComponent({ node, renderChild }: WindowShellProps): ReactNode {
  const { hostSidebarHeader, hostChrome, mode } = useRuntime();
  const sidebar = usePanel(node, 'sidebar');
  const inspector = usePanel(node, 'inspector');
  const slot = (nodes: readonly ComponentNode[] | undefined) =>
    nodes?.length ? renderChildren(nodes, renderChild) : undefined;

  const hasSidebar = Boolean(node.sidebar?.length || hostSidebarHeader);
  const sidebarOpen = hasSidebar && !sidebar.collapsed;
  const appInspector = slot(node.inspector);
  const flush = isFlushContent(node.children);
  const block = { className: flush ? 'min-h-0 flex-1' : '' };
  // A preview lies inside the `main` of the screen around it.
  const Content = mode === 'app' ? 'main' : 'div';

  return (
    <div
      data-kivo-window-shell=""
      data-sidebar={sidebarOpen ? 'open' : undefined}
      className="flex min-h-0 flex-1 bg-background"
    >
      {hasSidebar && (
        <CollapsiblePanel panel={sidebar}>
          <div data-kivo-sidebar-titlebar="" style={DRAG_REGION_STYLE} className="h-0 shrink-0" />
          {hostSidebarHeader && (
            <div data-kivo-host-sidebar="" className="shrink-0 border-b p-2">
              {hostSidebarHeader}
            </div>
          )}
          <div data-kivo-sidebar-body="" className="flex flex-1 flex-col gap-3 p-2">
            {slot(node.sidebar)}
          </div>
        </CollapsiblePanel>
      )}
      <div
        data-kivo-window-content=""
        style={sidebarOpen ? NO_TITLEBAR_INSET : undefined}
        className="flex min-w-0 flex-1 flex-col"
      >
        {slot(node.toolbar) ?? (hostChrome && <HostToolbarStrip chrome={hostChrome} />)}
        <div className="flex min-h-0 flex-1">
          <Content className="kivo-window-body min-w-0 flex-1 overflow-auto">
            <div data-pane={flush ? 'flush' : undefined} className={`flex flex-col ${flush ? 'h-full' : 'gap-4 p-4'}`}>
              {renderChildren(node.children, renderChild, () => block)}
            </div>
          </Content>
          {hostChrome?.inspector ? (
            <ResizableSidePanel {...inspector.size}>
              <HostInspectorPanel chrome={hostChrome} appInspector={appInspector} />
            </ResizableSidePanel>
          ) : (
            appInspector && <CollapsiblePanel panel={inspector}>{appInspector}</CollapsiblePanel>
          )}
        </div>
        {slot(node.statusBar)}
      </div>
    </div>
  );
}

const PANELS = {
  sidebar: { side: 'left', width: 240, min: 160, max: 480, show: 'showSidebar', hide: 'hideSidebar' },
  inspector: { side: 'right', width: 280, min: 200, max: 560, show: 'showInspector', hide: 'hideInspector' },
} as const;

/** The settings and remembered values of one side panel. */
function usePanel(node: WindowShellProps['node'], name: keyof typeof PANELS) {
  const { side, width: defaultWidth, min, max, show, hide } = PANELS[name];
  const [width, onCommit] = useUiState(node.id, `${name}Width`, node[`${name}Width`] ?? defaultWidth);
  const [collapsed, setCollapsed] = useUiState(node.id, `${name}Collapsed`, false);
  const collapsible = node[`${name}Collapsible`] !== false;
  return { size: { side, width, min, max, onCommit }, collapsed, setCollapsed, collapsible, show, hide };
}

interface CollapsiblePanelProps {
  readonly panel: ReturnType<typeof usePanel>;
  readonly children: ReactNode;
}

function CollapsiblePanel({ panel, children }: CollapsiblePanelProps): ReactNode {
  const { size, collapsed, setCollapsed, collapsible, show, hide } = panel;
  const t = useTranslations('runtime.windowShell');
  const button = useRef<HTMLButtonElement>(null);
  // The pressed button unmounts, so hand the focus to the one that replaces it.
  const toggle = () => {
    flushSync(() => setCollapsed(!collapsed));
    button.current?.focus();
  };
  if (collapsed) return <CollapsedPanelRail ref={button} side={size.side} label={t(show)} onClick={toggle} />;
  return (
    <ResizableSidePanel
      {...size}
      collapseLabel={collapsible ? t(hide) : undefined}
      onCollapse={toggle}
      collapseRef={button}
    >
      {children}
    </ResizableSidePanel>
  );
}
