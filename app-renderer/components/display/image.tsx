import type { ReactNode } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { useAssetSrc } from '#app-renderer/values/media.ts';
import { toCssSize } from '#app-renderer/widgets/css-size.ts';

export function ImageComponent({ node, interpolate }: ComponentRendererProps<'Image'>): ReactNode {
  const { asset, alt, width, height, rounded } = node;
  const src = useAssetSrc({ asset, src: interpolate(node.src) });
  if (!src) return null;
  return (
    <img
      src={src}
      alt={interpolate(alt)}
      style={{ width: toCssSize(width), height: toCssSize(height) }}
      className={`block max-w-full ${height === undefined ? '' : 'object-cover'} ${rounded ? 'rounded-lg' : ''}`}
    />
  );
}
