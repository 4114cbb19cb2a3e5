import { type ReactNode, useRef } from 'react';
import type { RarezazWindow } from '#platform/dsl/document/rarezaz.ts';
import { useElementSize } from '#platform/ui-kit/hooks/use-element-size.ts';

export type Viewport = 'window' | 'compact' | 'fit';

/** Logical pixels. */
interface ViewportSize {
  readonly w: number;
  readonly h: number;
}

const MARGIN_PX = 32;

export function viewportSizes(isWebApp: boolean, window: RarezazWindow | undefined) {
  if (isWebApp) return { window: { w: 1280, h: 800 }, compact: { w: 390, h: 780 }, fit: undefined };
  return {
    window: { w: window?.initial?.w ?? 1180, h: window?.initial?.h ?? 740 },
    compact: { w: window?.min?.w ?? 720, h: window?.min?.h ?? 480 },
    fit: undefined,
  };
}

interface PreviewViewportFrameProps {
  /** Undefined fills the available area. */
  readonly size: ViewportSize | undefined;
  readonly children: ReactNode;
}

/** Lays the preview out at its logical size and scales it down to fit. Changing the size doesn't remount it. */
export function PreviewViewportFrame({ size, children }: PreviewViewportFrameProps): ReactNode {
  const area = useRef<HTMLDivElement>(null);
  const { width, height } = useElementSize(area);
  const isMeasured = width > 0 && height > 0;
  const scale = size && isMeasured ? Math.min(1, (width - MARGIN_PX) / size.w, (height - MARGIN_PX) / size.h) : 1;
  return (
    <div ref={area} className="min-h-0 flex-1 overflow-hidden bg-shell-subtle contain-strict">
      <div
        style={size && { width: size.w * scale, height: size.h * scale }}
        className={
          size ? 'host-shadow-card mx-auto mt-4 overflow-clip rounded-[10px] ring ring-shell-border' : 'size-full'
        }
      >
        {/* `contain-strict` keeps the app's fixed elements, such as toasts, inside the frame. */}
        <div
          data-shell-scheme="warm"
          style={size && { width: size.w, height: size.h, scale }}
          className="size-full origin-top-left bg-shell-surface text-shell-fg contain-strict"
        >
          <div className="size-full overflow-auto">{children}</div>
        </div>
      </div>
    </div>
  );
}
