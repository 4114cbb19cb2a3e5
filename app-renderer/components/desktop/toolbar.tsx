import type { ReactNode } from 'react';
import { useTranslations } from 'use-intl';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { usePageScope } from '#app-renderer/context/page-scope.ts';
import { DRAG_REGION_STYLE, NO_DRAG_STYLE } from '#app-renderer/widgets/drag-region.ts';
import { renderChildren } from '#app-renderer/widgets/render-children.tsx';
import { pickLocalized } from '#i18n/localized.ts';
import { useRuntime } from '#platform/runtime/react/runtime-hooks.ts';
import { IconGlyph } from '#platform/ui-kit/icons/icon-glyph.tsx';
import { INPUT_VALUES, useInput } from '../input/input-values.ts';

type ToolbarProps = ComponentRendererProps<'Toolbar'>;

export function ToolbarComponent(props: ToolbarProps): ReactNode {
  const { node, interpolate, renderChild } = props;
  const { title, search, children = [] } = node;
  const { toolbarLeading, toolbarTrailing } = useRuntime().hostChrome ?? {};
  return (
    <div
      data-kivo-toolbar=""
      style={DRAG_REGION_STYLE}
      className="flex h-[44px] shrink-0 items-center gap-3 border-b bg-background pr-3 pl-[calc(var(--titlebar-inset,0px)+0.75rem)]"
    >
      {title && <h1 className="kivo-toolbar-title min-w-0 truncate font-semibold text-sm">{interpolate(title)}</h1>}
      {toolbarLeading && (
        <div data-kivo-host-leading="" style={NO_DRAG_STYLE} className="min-w-20">
          {toolbarLeading}
        </div>
      )}
      {search && <SearchBox {...props} search={search} />}
      {(children.length > 0 || toolbarTrailing) && (
        <div style={NO_DRAG_STYLE} className="kivo-toolbar-items ml-auto flex shrink-0 items-center gap-2">
          {renderChildren(children, renderChild)}
          {toolbarTrailing && children.length > 0 && <div className="mx-1 h-4 w-px bg-border" />}
          {toolbarTrailing && <div data-kivo-host-trailing="">{toolbarTrailing}</div>}
        </div>
      )}
    </div>
  );
}

interface SearchBoxProps extends ToolbarProps {
  readonly search: NonNullable<ToolbarProps['node']['search']>;
}

function SearchBox({ search, evalCtx, dispatch, interpolate }: SearchBoxProps): ReactNode {
  const t = useTranslations('runtime.toolbar');
  const [text, change] = useInput({ node: search, evalCtx, dispatch }, INPUT_VALUES.TextInput);
  // `localizeNodeProps` doesn't reach into `search`.
  const { defaultLocale, locale = defaultLocale } = usePageScope();
  const placeholder = search.placeholder && interpolate(pickLocalized(search.placeholder, locale, defaultLocale));
  return (
    <div style={NO_DRAG_STYLE} className="relative min-w-16 max-w-80 grow basis-32">
      <IconGlyph
        name="search"
        size={13}
        className="pointer-events-none absolute top-1/2 left-2 -translate-y-1/2 text-muted-foreground"
      />
      <input
        type="search"
        value={text}
        aria-label={t('searchPlaceholder')}
        placeholder={placeholder ?? t('searchPlaceholder')}
        onChange={event => change(event.target.value)}
        className="h-[28px] w-full rounded-md border border-input bg-background pr-2 pl-7 text-sm outline-offset-0 placeholder:text-muted-foreground"
      />
    </div>
  );
}
