import { memo, type ReactNode, type RefObject, startTransition, useEffect, useMemo, useRef, useState } from 'react';
import { isRarezazArchetypeId, rarezazWindowDefaults } from '#platform/dsl/design/rarezaz-archetypes.ts';
import type { DesignProposal, DesignProposals } from '#platform/dsl/document/design-proposals.ts';
import { ErrorBoundary } from '#platform/ui-kit/error-boundary.tsx';
import { useElementSize } from '#platform/ui-kit/hooks/use-element-size.ts';
import { buildDesignPreviewSpec, PREVIEW_CANVAS_SIZE } from '../previews/design-preview.ts';
import { RarezazWindowFrame } from './rarezaz-window-frame.tsx';
import { StaticAppPreview } from './static-app-preview.tsx';

interface ThumbnailProps {
  readonly proposals: DesignProposals;
  readonly option: DesignProposal;
}

/** One option rendered as a real page and scaled to the container's width. */
export const DesignPreviewThumbnail = memo(function DesignPreviewThumbnail(props: ThumbnailProps): ReactNode {
  const box = useRef<HTMLDivElement>(null);
  const { width, height } = PREVIEW_CANVAS_SIZE;
  return (
    // `inert` keeps the preview's controls away from the pointer, the Tab key and screen readers.
    <div
      ref={box}
      inert
      style={{ aspectRatio: width / height }}
      className="relative w-full overflow-clip bg-shell-subtle"
    >
      {useHasBeenVisible(box) && <ScaledCanvas box={box} {...props} />}
    </div>
  );
});

function ScaledCanvas({ box, ...props }: ThumbnailProps & { readonly box: RefObject<HTMLElement | null> }): ReactNode {
  const scale = useElementSize(box).width / PREVIEW_CANVAS_SIZE.width;
  return (
    <div style={{ ...PREVIEW_CANVAS_SIZE, scale }} className="absolute top-0 left-0 origin-top-left contain-strict">
      {/* An option's own nodes are unvalidated model output: a crash must not unmount the chat. */}
      <ErrorBoundary>
        <OptionPreview {...props} />
      </ErrorBoundary>
    </div>
  );
}

const OptionPreview = memo(function OptionPreview({ proposals, option }: ThumbnailProps): ReactNode {
  const { preview, archetype } = proposals;
  const spec = useMemo(() => buildDesignPreviewSpec(preview, option, archetype), [preview, option, archetype]);
  const page = <StaticAppPreview spec={spec} appId="design-preview" collectionRows={preview.samples} />;
  if (!isRarezazArchetypeId(archetype)) return page;
  return (
    <RarezazWindowFrame
      title={preview.title}
      window={rarezazWindowDefaults(archetype, option.arrangement)}
      className="p-5"
    >
      {page}
    </RarezazWindowFrame>
  );
});

/** Each thumbnail is a whole app page, and a long chat has dozens: render only those that scroll into view. */
function useHasBeenVisible(element: RefObject<HTMLElement | null>): boolean {
  const [hasBeenVisible, setHasBeenVisible] = useState(false);
  useEffect(() => {
    if (hasBeenVisible || !element.current) return;
    const observer = new IntersectionObserver(entries => {
      // A transition is time-sliced, so it doesn't block a streaming reply or typing.
      if (entries.some(entry => entry.isIntersecting)) startTransition(() => setHasBeenVisible(true));
    });
    observer.observe(element.current);
    return () => observer.disconnect();
  }, [element, hasBeenVisible]);
  return hasBeenVisible;
}
