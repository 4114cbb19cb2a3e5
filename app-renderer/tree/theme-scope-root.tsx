import type { ReactNode } from 'react';
import { resolveThemeScope, type ThemeScopeVariant } from '#platform/dsl/design/theme-scope.ts';
import type { AppMeta } from '#platform/dsl/document/app-meta.ts';
import type { AppTheme } from '#platform/dsl/document/app-theme.ts';
import { FontStylesheets } from '#platform/ui-kit/font-stylesheets.tsx';

interface ThemeScopeRootProps {
  readonly meta: Pick<AppMeta, 'theme' | 'target' | 'rarezaz'>;
  readonly variant: ThemeScopeVariant;
  /** As tall as its container and no taller: the content scrolls inside. Desktop apps always do so. */
  readonly fills?: boolean | undefined;
  readonly children: ReactNode;
}

/** The element that gives an app its look. */
export function ThemeScopeRoot({ meta, variant, fills = false, children }: ThemeScopeRootProps): ReactNode {
  const { attributes, style, bodyFont, displayFont, rarezaz } = resolveThemeScope(meta, variant);
  const scheme = hasDarkBackground(meta.theme) ? 'scheme-dark' : '';
  return (
    <div
      {...attributes}
      style={style}
      // Texts come from people and models: a word too long for its place is broken, not laid over what stands beside it.
      className={`app-theme-scope flex flex-col bg-background text-foreground wrap-break-word ${scheme} ${fills || rarezaz ? 'h-full overflow-y-auto' : 'min-h-full'}`}
    >
      {bodyFont && <FontStylesheets {...bodyFont} />}
      {displayFont && <FontStylesheets {...displayFont} />}
      {children}
    </div>
  );
}

/** Whether the app lays a dark colour under its page, where the browser's own icons and boxes must be light. */
function hasDarkBackground(theme: AppTheme | undefined): boolean {
  const background = theme?.preset === 'custom' ? theme.tokens?.background : undefined;
  const lightness = /([\d.]+)%\s*$/.exec(background ?? '')?.[1];
  return Number(lightness) < 50;
}
