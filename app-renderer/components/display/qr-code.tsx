import type { ReactNode } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { appAssetUrl } from '#app-renderer/values/media.ts';
import { lazyModule, useLazyModule } from '#app-renderer/widgets/lazy-module.ts';
import { type RuntimeInfo, useRuntime } from '#platform/runtime/react/runtime-hooks.ts';
import { parseAssetRef, withDownloadName } from '#platform/runtime/transport/asset-ref.ts';
import { publicBaseUrl } from '#platform/ui-kit/public-base-url.ts';

const encoderModule = lazyModule('QRCode', () => import('qrcode.react'));

const SIZES = { sm: 128, md: 192, lg: 256 };
const MARGIN = 12;

export function QRCodeComponent({ node, interpolate }: ComponentRendererProps<'QRCode'>): ReactNode {
  const size = SIZES[node.size ?? 'md'];
  // A lone surrogate has no UTF-8 form, and the encoder throws on it.
  const text = encodedText(interpolate(node.value).toWellFormed(), useRuntime());
  const encoder = useLazyModule(encoderModule);
  const pending = !encoder || text === '';
  return (
    <figure className="flex flex-col gap-2" style={{ width: size + 2 * MARGIN }}>
      <div className="rounded-lg bg-white shadow-sm ring-1 ring-black/5" style={{ padding: MARGIN }}>
        <div className={`aspect-square ${pending ? 'animate-pulse rounded bg-black/10' : ''}`}>
          {!pending && fitsLargestSymbol(text) && (
            <encoder.QRCodeSVG
              value={text}
              size={size}
              level="L"
              boostLevel={false}
              bgColor="#FFFFFF"
              fgColor="#000000"
              aria-label={text}
            />
          )}
        </div>
      </div>
      {node.caption && (
        <figcaption className="text-center text-muted-foreground text-xs">{interpolate(node.caption)}</figcaption>
      )}
    </figure>
  );
}

/** Another device scans the code, so an asset needs its URL at the service. */
function encodedText(value: string, { appId, assetVersionId }: RuntimeInfo): string {
  const asset = parseAssetRef(value);
  if (!asset) return value;
  const path = appAssetUrl(appId, asset.name, assetVersionId, undefined);
  return publicBaseUrl() + withDownloadName(path, asset.downloadAs);
}

/** The capacities of version 40 at level L in numeric, alphanumeric and byte mode. Beyond them the encoder throws. */
function fitsLargestSymbol(text: string): boolean {
  if (/^\d*$/.test(text)) return text.length <= 7089;
  if (/^[A-Z\d $%*+./:-]*$/.test(text)) return text.length <= 4296;
  return new TextEncoder().encode(text).length <= 2953;
}
