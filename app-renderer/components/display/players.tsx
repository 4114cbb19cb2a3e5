import type { ReactNode } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { useAssetSrc } from '#app-renderer/values/media.ts';
import { toCssSize } from '#app-renderer/widgets/css-size.ts';

export function VideoComponent({ node, interpolate }: ComponentRendererProps<'Video'>): ReactNode {
  const { controls = true, autoplay = false, muted = autoplay, loop, width = '100%', height, rounded } = node;
  const src = useAssetSrc({ asset: node.asset, src: interpolate(node.src) });
  const poster = useAssetSrc({ asset: node.posterAsset, src: interpolate(node.poster) });
  if (!src) return null;
  return (
    <video
      src={src}
      poster={poster || undefined}
      controls={controls}
      autoPlay={autoplay}
      muted={muted}
      loop={loop}
      playsInline
      style={{ width: toCssSize(width), height: toCssSize(height) }}
      className={`block max-w-full ${rounded ? 'rounded-lg' : ''}`}
    />
  );
}

export function AudioComponent({ node, interpolate }: ComponentRendererProps<'Audio'>): ReactNode {
  const { controls = true, autoplay, muted, loop } = node;
  const src = useAssetSrc({ asset: node.asset, src: interpolate(node.src) });
  if (!src) return null;
  return <audio src={src} controls={controls} autoPlay={autoplay} muted={muted} loop={loop} className="w-fill" />;
}
