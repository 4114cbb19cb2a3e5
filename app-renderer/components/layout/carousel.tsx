/*
 * Shows one slide at a time by laying all of them in a row and shifting that row left by its own
 * width per slide. A single position drives the display: the timer adds to it, the arrows and dots
 * set it, and the visible index is derived from it. Every slide stays mounted, so those out of
 * view are made inert to keep focus and clicks away from them.
 */
import { type ReactNode, useEffect, useState } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { repeatEvery } from '#base/repeat-every.ts';

/** Pictures lie below the arrows and dots. Other slides leave room for them, because they would cover text. */
const PICTURES: ReadonlySet<string> = new Set(['Image', 'Hero']);

export function CarouselComponent({ node, renderChild }: ComponentRendererProps<'Carousel'>): ReactNode {
  const { children: slides, autoplay, interval = 4000, arrows = true, dots = true } = node;
  const count = slides.length;
  // Counts on in both directions, and is wrapped when read.
  const [position, setPosition] = useState(0);
  // The position is not a dependency, so moving by hand does not restart the timer. That is also
  // why the update works from the previous value: the callback would otherwise keep seeing an old
  // one. The return value of repeatEvery serves as the effect's cleanup.
  useEffect(() => {
    if (!autoplay || count < 2) return;
    return repeatEvery(interval, () => setPosition(previous => previous + 1));
  }, [autoplay, interval, count]);
  // Must come after the hooks, which have to run in the same order on every render, and before the
  // remainder below, which would be NaN for a count of zero.
  if (count === 0) return null;

  // A remainder keeps the sign of its left side, hence the second step. With three slides, -1
  // becomes -1 + 3 = 2, the last slide, and 3 becomes 0.
  const current = ((position % count) + count) % count;
  const room = `${arrows && count > 1 ? 'px-12' : ''} ${dots && count > 1 ? 'pb-10' : ''}`;
  return (
    <div className="relative overflow-clip rounded-lg">
      {/* Not a transform, which would trap the slides' tooltips and option lists inside this box. */}
      <div className="relative flex transition-[left] duration-300 ease-out" style={{ left: `${-100 * current}%` }}>
        {slides.map((slide, index) => (
          <div
            key={slide.id ?? index}
            inert={index !== current}
            className={`w-full shrink-0 ${PICTURES.has(slide.type) ? '' : room}`}
          >
            {renderChild(slide)}
          </div>
        ))}
      </div>
      {arrows && count > 1 && (
        <>
          <CarouselArrow side="left" onClick={() => setPosition(current - 1)} />
          <CarouselArrow side="right" onClick={() => setPosition(current + 1)} />
        </>
      )}
      {dots && count > 1 && (
        <div className="absolute inset-x-0 bottom-2 mx-auto flex w-fit flex-wrap justify-center rounded-full bg-background/70 px-1">
          {slides.map((slide, index) => (
            <button
              key={slide.id ?? index}
              type="button"
              aria-label={`Go to slide ${index + 1}`}
              aria-current={index === current}
              onClick={() => setPosition(index)}
              className="grid h-6 min-w-6 place-items-center rounded-full px-1 -outline-offset-2"
            >
              <span
                className={`h-1.5 rounded-full transition-[width] ${index === current ? 'w-4 bg-primary' : 'w-1.5 bg-foreground/35'}`}
              />
            </button>
          ))}
        </div>
      )}
    </div>
  );
}

const ARROWS = {
  left: { glyph: '‹', name: 'Previous slide', edge: 'left-2' },
  right: { glyph: '›', name: 'Next slide', edge: 'right-2' },
};

function CarouselArrow({ side, onClick }: { readonly side: keyof typeof ARROWS; onClick(): void }): ReactNode {
  // The name serves as the button's accessible label in place of the bare glyph.
  const { glyph, name, edge } = ARROWS[side];
  return (
    <button
      type="button"
      aria-label={name}
      onClick={onClick}
      className={`absolute top-1/2 size-8 -translate-y-1/2 rounded-full border border-border bg-background/85 pb-0.5 text-foreground text-lg leading-none shadow-sm hover:bg-background ${edge}`}
    >
      {glyph}
    </button>
  );
}
