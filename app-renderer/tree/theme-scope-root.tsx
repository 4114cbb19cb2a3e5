import type { ReactNode } from 'react';
import { resolveThemeScope, type ThemeScopeVariant } from '#platform/dsl/design/theme-scope.ts';
import type { AppMeta } from '#platform/dsl/document/app-meta.ts';
import type { AppTheme } from '#platform/dsl/document/app-theme.ts';
import { FontStylesheets } from '#platform/ui-kit/font-stylesheets.tsx';
import { OverlayHost } from '../widgets/overlay.tsx';

interface ThemeScopeRootProps {
  readonly meta: Pick<AppMeta, 'theme' | 'target' | 'rarezaz'>;
  readonly variant: ThemeScopeVariant;
  /** Fill the container's height and scroll inside it. Always true for desktop apps. */
  readonly fills?: boolean | undefined;
  readonly children: ReactNode;
}

/** The element that applies an app's theme. */
export function ThemeScopeRoot({ meta, variant, fills = false, children }: ThemeScopeRootProps): ReactNode {
  const { attributes, style, bodyFont, displayFont, rarezaz } = resolveThemeScope(meta, variant);
  const scheme = hasDarkBackground(meta.theme) ? 'scheme-dark' : '';
  return (
    <div
      {...attributes}
      style={style}
      // `wrap-break-word`: texts come from users and models, and a long word must not overlap its neighbours.
      className={`app-theme-scope flex flex-col bg-background text-foreground wrap-break-word ${scheme} ${fills || rarezaz ? 'h-full overflow-y-auto' : 'min-h-full'}`}
    >
      {bodyFont && <FontStylesheets {...bodyFont} />}
      {displayFont && <FontStylesheets {...displayFont} />}
      <OverlayHost>{children}</OverlayHost>
    </div>
  );
}

/** A dark custom background needs `color-scheme: dark` for native controls to stay visible. */
function hasDarkBackground(theme: AppTheme | undefined): boolean {
  const background = theme?.preset === 'custom' ? theme.tokens?.background : undefined;
  const lightness = /([\d.]+)%\s*$/.exec(background ?? '')?.[1];
  return Number(lightness) < 50;
}
