import type { ReactNode } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { useAssetSrc } from '#app-renderer/values/media.ts';
import { toCssSize } from '#app-renderer/widgets/css-size.ts';

const ASPECT_RATIOS = { '16:9': '16 / 9', '4:3': '4 / 3', '1:1': '1 / 1' };

export function EmbedComponent({ node, interpolate }: ComponentRendererProps<'Embed'>): ReactNode {
  const { asset, title, aspect = '16:9', height = 400, allowFullscreen = true } = node;
  const src = useAssetSrc({ asset, src: interpolate(node.src) });
  if (!src) return null;
  return (
    <div
      style={aspect === 'auto' ? { height: toCssSize(height) } : { aspectRatio: ASPECT_RATIOS[aspect] }}
      className="box-content overflow-hidden rounded-lg border border-border bg-muted/40"
    >
      {isOtherSite(src) && (
        <iframe
          // Changing the `src` of a live frame would add an entry to the window's history.
          key={src}
          src={src}
          title={interpolate(title) || 'Embedded content'}
          sandbox="allow-scripts allow-same-origin allow-popups allow-popups-to-escape-sandbox allow-forms allow-presentation"
          allow="accelerometer; autoplay; clipboard-write; encrypted-media; gyroscope; picture-in-picture"
          allowFullScreen={allowFullscreen}
          referrerPolicy="strict-origin-when-cross-origin"
          loading="lazy"
          className="block size-full border-0"
        />
      )}
    </div>
  );
}

/**
 * With `allow-scripts` and `allow-same-origin` the sandbox only contains documents of another origin. One that has or
 * inherits this page's origin (`about:`, `blob:`, `javascript:`) could reach the host through the page's bridge.
 */
function isOtherSite(address: string): boolean {
  const url = URL.parse(address, location.href);
  return url !== null && /^https?:$/.test(url.protocol) && url.origin !== location.origin;
}
