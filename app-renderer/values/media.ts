import { decodeUrlText } from '#base/url-text.ts';
import { type RuntimeInfo, useRuntime } from '#platform/runtime/react/runtime-hooks.ts';
import { browserRuntimeTransport } from '#platform/runtime/transport/browser-transport.ts';

/** A node's reference to a media file. `asset` takes precedence over `src`. */
export interface MediaRef {
  readonly asset?: string | undefined;
  readonly src?: string | undefined;
}

/** Resolves a media reference to a URL that this page can load. */
export function useAssetSrc(ref: MediaRef): string | undefined {
  return assetSrc(useRuntime(), ref);
}

/** Reads a prop that holds either a URL or an asset name, such as a logo. */
export const urlOrAsset = (text: string): MediaRef =>
  text.includes('://') || text.startsWith('/') ? { src: text } : { asset: text };

type Host = Pick<RuntimeInfo, 'appId' | 'transport' | 'assetVersionId' | 'cdnAssetUrls'>;

export function assetSrc({ appId, transport, assetVersionId, cdnAssetUrls }: Host, { asset, src }: MediaRef) {
  if (asset) return transport.assetUrl({ appId, name: asset, versionId: assetVersionId, cdnAssetUrls });
  const file = src && parseUploadedFileUrl(src);
  return (file && transport.fileUrl?.(file)) || src;
}

/** Apps store the web URLs of uploaded and generated files. A desktop host serves them from another URL. */
const UPLOADED_FILE = /^\/api\/apps\/([^/?#]+)\/file\/([^/?#]+)$/;

export function parseUploadedFileUrl(url: string): { readonly appId: string; readonly fileId: string } | undefined {
  const [appId, fileId] = url.match(UPLOADED_FILE)?.slice(1).map(decodeUrlText) ?? [];
  return appId && fileId ? { appId, fileId } : undefined;
}

export const uploadedFileUrl = (appId: string, fileId: string): string =>
  `/api/apps/${encodeURIComponent(appId)}/file/${encodeURIComponent(fileId)}`;

/** The web URL of an asset, for use outside this page. */
export const appAssetUrl = (
  appId: string,
  name: string,
  versionId: string | undefined,
  cdnAssetUrls: RuntimeInfo['cdnAssetUrls'],
): string => browserRuntimeTransport.assetUrl({ appId, name, versionId, cdnAssetUrls });
