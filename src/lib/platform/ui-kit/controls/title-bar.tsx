import type { ReactNode } from 'react';
import { mergeClassNames } from '../merge-class-names.ts';
import { BackButton } from './shell-button.tsx';

interface Content {
  readonly children: ReactNode;
  readonly className?: string;
}

/** The bar at the top of a screen, and the window's drag region. */
export const TitleBar = ({ children, className }: Content): ReactNode => (
  <header
    className={mergeClassNames(
      'host-titlebar flex h-[46px] shrink-0 items-center gap-2.5 border-b px-3 [app-region:drag]',
      className,
    )}
  >
    {children}
  </header>
);

/** Excludes its controls from the drag region, so that they receive clicks. */
export const TitleBarGroup = ({ children, className }: Content): ReactNode => (
  <div className={mergeClassNames('flex items-center gap-1.5 [app-region:no-drag]', className)}>{children}</div>
);

interface BackTitleBarProps {
  readonly label: string;
  readonly onBack: () => void;
  readonly children?: ReactNode;
  readonly className?: string;
}

/** A title bar that starts with a back button. */
export const BackTitleBar = ({ label, onBack, children, className = '' }: BackTitleBarProps): ReactNode => (
  <TitleBar className={className}>
    <TitleBarGroup>
      <BackButton label={label} onClick={onBack} />
    </TitleBarGroup>
    {children}
  </TitleBar>
);

export const TitleSeparator = (): ReactNode => (
  <span aria-hidden="true" className="h-[18px] w-px shrink-0 bg-shell-border-strong/70" />
);

export const TitleBarCaption = ({ children, className }: Content): ReactNode => (
  <span className={mergeClassNames('font-semibold text-[11.5px] text-shell-muted uppercase tracking-wider', className)}>
    {children}
  </span>
);
