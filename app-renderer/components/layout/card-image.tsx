/*
 * Renders the picture at the top of a card, and falls back to a gradient with the title's first
 * character when no source resolves or the browser reports a load error. The image text passes
 * through resolveCardImageRef and then useAssetSrc, and the result decides which of the two is
 * drawn. The fallback comes from generatedCover, which depends on the title alone, so a card keeps
 * its look between renders.
 */
import { type ReactNode, useState } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { type MediaRef, uploadedFileUrl, urlOrAsset, useAssetSrc } from '#app-renderer/values/media.ts';
import { fnv1a32 } from '#base/fnv1a32.ts';
import { useRuntime } from '#platform/runtime/react/runtime-hooks.ts';

export type ImageAspect = NonNullable<ComponentRendererProps<'Card'>['node']['imageAspect']>;

const ASPECTS: Readonly<Record<ImageAspect, string | undefined>> = {
  wide: '4 / 3',
  square: '1 / 1',
  tall: '3 / 4',
  banner: '21 / 9',
  auto: undefined,
};

interface CardImageProps {
  readonly image: string;
  readonly title: string;
  readonly aspect: ImageAspect;
}

/** A card's cover image, or a cover generated from its title if the image is missing or fails to load. */
export function CardImage({ image, title, aspect }: CardImageProps): ReactNode {
  const src = useAssetSrc(resolveCardImageRef(image, useRuntime().appId));
  // Remembers which source failed instead of a plain flag, so that a changed image gets its own
  // attempt without a reset.
  const [failed, setFailed] = useState<string>();
  // Undefined for `auto`: a loaded image then keeps its own proportions, while the generated cover
  // takes the ratio picked from the hash.
  const aspectRatio = ASPECTS[aspect];
  if (src && src !== failed) {
    return (
      <img
        src={src}
        alt={title}
        loading="lazy"
        onError={() => setFailed(src)}
        className="kivo-card-cover w-full rounded-md bg-muted object-cover"
        style={{ aspectRatio }}
      />
    );
  }
  const cover = generatedCover(title);
  return (
    <div
      aria-hidden="true"
      className="kivo-card-cover kivo-card-cover--generated flex w-full items-center justify-center overflow-hidden rounded-md"
      style={{ background: cover.background, aspectRatio: aspectRatio ?? cover.aspectRatio }}
    >
      <span className="font-display font-semibold text-4xl text-primary/70">{cover.initial}</span>
    </div>
  );
}

const UUID = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i;

/** Parses a cover reference: an uploaded file's id, a URL or an asset name. */
export function resolveCardImageRef(reference: string, appId: string): MediaRef {
  const text = reference.trim();
  // What a template yields for a missing value.
  if (['', 'undefined', 'null'].includes(text)) return {};
  // The pattern is anchored at both ends, so a URL that merely contains an id falls through to the
  // next line.
  if (UUID.test(text)) return { src: uploadedFileUrl(appId, text) };
  return text.startsWith('data:') ? { src: text } : urlOrAsset(text);
}

/** A gradient in the theme's colours, derived deterministically from the title. */
export function generatedCover(title: string): { background: string; initial: string; aspectRatio: string } {
  const hash = fnv1a32(title || '·');
  // Adding 15 to a remainder of 0 to 69 keeps the circle's centre between 15% and 84% on both
  // axes.
  const x = 15 + ((hash >>> 9) % 70);
  const y = 15 + ((hash >>> 17) % 70);
  // Destructuring a string takes a whole code point, so an emoji is not cut in half. A blank title
  // leaves nothing to take and gets the default dot.
  const [initial = '·'] = title.trim().toUpperCase();
  return {
    background:
      `radial-gradient(circle at ${x}% ${y}%, hsl(var(--primary) / 0.35), transparent 62%), ` +
      `linear-gradient(${hash % 360}deg, hsl(var(--primary) / 0.14), hsl(var(--accent) / 0.85))`,
    initial,
    aspectRatio: ['3 / 4', '1 / 1', '4 / 3'][(hash >>> 25) % 3] as string,
  };
}
