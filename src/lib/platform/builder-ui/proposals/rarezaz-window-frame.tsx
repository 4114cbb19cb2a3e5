/*
 * Draws a fake desktop window with traffic lights and puts the preview in its scrollable content
 * area. The title bar mode decides the layout: a native bar takes a row of its own and shows the
 * title, while any other mode lets the app fill the frame with the lights floating above it. In
 * that second case the content gets an inset, so its toolbar or sidebar doesn't lie under the
 * lights.
 */
import type { ReactNode } from 'react';
import type { RarezazWindow } from '#platform/dsl/document/rarezaz.ts';
import { mergeClassNames } from '#platform/ui-kit/merge-class-names.ts';

export interface RarezazWindowFrameProps {
  readonly title: string;
  readonly window?: Pick<RarezazWindow, 'titleBar' | 'initial'> | undefined;
  /** Without a native title bar: "unified" lines the lights up with the app's toolbar, "corner" doesn't. */
  readonly lights?: 'unified' | 'corner';
  readonly className?: string;
  readonly children: ReactNode;
}

/** Moves the app's toolbar or sidebar out from under the traffic lights. */
const WINDOW_CONTROLS_INSET = '[--titlebar-inset:72px] **:data-[kivo-side-panel=left]:pt-[44px]';

/** A mock desktop window around a preview. */
export function RarezazWindowFrame(props: RarezazWindowFrameProps): ReactNode {
  const { title, window, lights = 'unified', className, children } = props;
  // Without `window` the frame has a native bar and no size limit. An `initial` size is a maximum,
  // so a small container still shrinks the frame. `lights` has no effect with a native bar.
  const { titleBar = 'native', initial } = window ?? {};
  return (
    <div className={mergeClassNames('flex size-full items-center justify-center p-4', className)}>
      <div
        data-kivo-platform="darwin"
        data-kivo-preview-frame={titleBar}
        style={{ maxWidth: initial?.w, maxHeight: initial?.h }}
        className="relative flex size-full flex-col overflow-hidden rounded-[10px] border bg-shell-surface shadow-2xl"
      >
        {titleBar === 'native' ? (
          <div className="flex h-[28px] shrink-0 items-center justify-center border-b">
            <TrafficLights className="top-[8px] left-[10px]" />
            <span className="max-w-[60%] truncate font-semibold text-[13px] text-shell-muted">{title}</span>
          </div>
        ) : (
          <TrafficLights className={lights === 'unified' ? 'top-[20px] left-[20px]' : 'top-[10px] left-[10px]'} />
        )}
        <div
          className={mergeClassNames('min-h-0 flex-1 overflow-auto', titleBar !== 'native' && WINDOW_CONTROLS_INSET)}
        >
          {children}
        </div>
      </div>
    </div>
  );
}

/**
 * Positioned absolutely against the frame, which has to stay `relative`. Taking no room in the
 * native bar, the lights leave the title centred on the full width.
 */
function TrafficLights({ className }: { readonly className: string }): ReactNode {
  return (
    <div aria-hidden="true" className={`absolute z-50 flex gap-[7px] ${className}`}>
      {['#ff5f57', '#febc2e', '#28c840'].map(color => (
        <span
          key={color}
          style={{ backgroundColor: color }}
          className="inset-ring inset-ring-black/10 size-[12px] rounded-full"
        />
      ))}
    </div>
  );
}
