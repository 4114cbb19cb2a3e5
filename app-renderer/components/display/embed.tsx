import type { ReactNode } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { parseUploadedFileUrl, useAssetSrc } from '#app-renderer/values/media.ts';
import { toCssSize } from '#app-renderer/widgets/css-size.ts';
import { IconGlyph } from '#platform/ui-kit/icons/icon-glyph.tsx';

const ASPECT_RATIOS = { '16:9': '16 / 9', '4:3': '4 / 3', '1:1': '1 / 1' };

const UNTITLED = 'Embedded content';

/** Shows another site in a frame. A file of the app itself can only be downloaded. */
export function EmbedComponent({ node, interpolate }: ComponentRendererProps<'Embed'>): ReactNode {
  const { asset, title, aspect = '16:9', height = 400, allowFullscreen = true } = node;
  const address = interpolate(node.src);
  const src = useAssetSrc({ asset, src: address });
  if (!src) return null;
  const isFramed = isOtherSite(src);
  if (!isFramed && (asset || parseUploadedFileUrl(address))) {
    return (
      <a
        href={src}
        download
        className="inline-flex max-w-full items-center gap-2 text-primary text-sm underline underline-offset-4"
      >
        <IconGlyph name="download" size={16} />
        <span className="min-w-0">{interpolate(title) || asset || UNTITLED}</span>
      </a>
    );
  }
  return (
    <div
      style={aspect === 'auto' ? { height: toCssSize(height) } : { aspectRatio: ASPECT_RATIOS[aspect] }}
      className="box-content overflow-hidden rounded-lg border border-border bg-muted/40"
    >
      {isFramed && (
        <iframe
          // Changing the `src` of a live frame would add an entry to the window's history.
          key={src}
          src={src}
          title={interpolate(title) || UNTITLED}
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
