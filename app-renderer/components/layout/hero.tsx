/*
 * Renders a large banner with an eyebrow, title, subtitle and children in one column, over a
 * backdrop selected by `background`. The backdrop also shapes the wrapper: only when there is one
 * does the wrapper clip, round its corners and add side padding, and only then can the drifting
 * layer appear.
 */
import type { ReactNode } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { urlOrAsset, useAssetSrc } from '#app-renderer/values/media.ts';
import { renderChildren } from '#app-renderer/widgets/render-children.tsx';

const ALIGNMENTS = {
  center: { column: 'items-center text-center', row: 'justify-center' },
  left: { column: 'items-start text-start', row: 'justify-start' },
};

/**
 * The negative z-index puts a layer behind the text, and the wrapper's `isolate` class keeps it
 * from sinking behind the page around it.
 */
const LAYER = 'absolute inset-0 -z-10';

export function HeroComponent({ node, interpolate, renderChild }: ComponentRendererProps<'Hero'>): ReactNode {
  const { align = 'center', background = 'none', motion, eyebrow, title, subtitle, children } = node;
  // Resolved for every background, even those that show no image, because a hook may not be called
  // conditionally.
  const image = useAssetSrc(urlOrAsset(interpolate(node.image)));
  // All variants are created, but only the selected one is rendered. The image variant is falsy
  // until a source is available, and the hero then looks as it does without a backdrop. Its second
  // layer is translucent and tones the picture down behind the text.
  const backdrop = {
    none: null,
    gradient: <div className={`${LAYER} bg-linear-to-br from-primary/15 via-background to-accent/60`} />,
    mesh: <div className={`kivo-hero-mesh ${LAYER}`} />,
    image: image && (
      <>
        <img src={image} alt="" className={`${LAYER} size-full object-cover`} />
        <div className={`${LAYER} bg-background/75`} />
      </>
    ),
  }[background];
  const { column, row } = ALIGNMENTS[align];
  return (
    <div
      className={`kivo-hero kivo-hero--${background} relative isolate ${backdrop ? 'kivo-hero--banner overflow-clip rounded-xl px-[1.5rem]' : ''}`}
    >
      {backdrop}
      {backdrop && motion === 'drift' && <div className="kivo-hero-drift absolute -z-10" />}
      <div className={`flex flex-col gap-[1rem] py-[3rem] sm:py-[4rem] ${column}`}>
        {eyebrow && (
          <p className="kivo-hero-eyebrow max-w-full font-semibold text-primary text-xs uppercase tracking-widest">
            {interpolate(eyebrow)}
          </p>
        )}
        <h1 className="kivo-hero-title max-w-[min(48rem,100%)] text-balance font-bold font-display text-4xl text-foreground tracking-tight sm:text-5xl">
          {interpolate(title)}
        </h1>
        {subtitle && (
          <p className="kivo-hero-subtitle max-w-[min(42rem,100%)] text-pretty text-lg text-muted-foreground">
            {interpolate(subtitle)}
          </p>
        )}
        <div
          className={`flex max-w-full flex-wrap items-center gap-[0.75rem] *:max-w-full not-has-[>:not(:empty)]:hidden ${row}`}
        >
          {renderChildren(children, renderChild)}
        </div>
      </div>
    </div>
  );
}
