import { type ReactNode, useState } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { useAssetSrc } from '#app-renderer/values/media.ts';

const SIZES = { sm: 'size-[1.5rem] text-[10px]', md: 'size-[2.25rem] text-[12px]', lg: 'size-[3.5rem] text-[14px]' };

export function AvatarComponent({ node, interpolate }: ComponentRendererProps<'Avatar'>): ReactNode {
  const { asset, size = 'md' } = node;
  const src = useAssetSrc({ asset, src: interpolate(node.src) });
  const name = interpolate(node.fallback);
  // The URL, not a flag: in an Inspector one avatar shows each selected person in turn.
  const [failedSrc, setFailedSrc] = useState<string>();
  return (
    <span
      className={`flex shrink-0 select-none items-center justify-center overflow-hidden whitespace-nowrap rounded-full bg-muted font-medium text-muted-foreground ${SIZES[size]}`}
    >
      {src && src !== failedSrc ? (
        <img
          src={src}
          alt={name}
          onError={() => setFailedSrc(src)}
          onLoad={event => event.currentTarget.naturalWidth === 0 && setFailedSrc(src)}
          className="size-full object-cover"
        />
      ) : (
        initialsOf(name)
      )}
    </span>
  );
}

function initialsOf(name: string): string {
  // By code point, so that no surrogate pair is split.
  const [first = [], ...others] = name
    .trim()
    .split(/\s+/)
    .map(word => [...word]);
  return [first[0], others.at(-1)?.[0] ?? first[1]].join('').toUpperCase() || '?';
}
