import type { ReactNode } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { toCssSize } from '#app-renderer/widgets/css-size.ts';

const SHAPES = { text: 'h-[1rem] rounded-sm', rect: 'h-[8rem] rounded-lg', circle: 'size-[2.5rem] rounded-full' };

export function SkeletonComponent({ node }: ComponentRendererProps<'Skeleton'>): ReactNode {
  const { variant = 'text', count = 1, width, height } = node;
  const hasOwnWidth = variant === 'circle' || width !== undefined;
  const isShortLine = (index: number) => variant === 'text' && index > 0 && index === count - 1;
  return (
    <div aria-hidden="true" className={`flex flex-col gap-[0.5rem] ${hasOwnWidth ? '' : 'w-fill'}`}>
      {Array.from({ length: count }, (_, index) => (
        <div
          // biome-ignore lint/suspicious/noArrayIndexKey: the shapes differ only in position
          key={index}
          className={`max-w-full animate-pulse bg-foreground/10 ${SHAPES[variant]}`}
          style={{ width: toCssSize(width ?? (isShortLine(index) ? '60%' : undefined)), height: toCssSize(height) }}
        />
      ))}
    </div>
  );
}
