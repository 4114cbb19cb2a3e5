// Serves the files of apps to their pages, which can't read the disk: named assets under
// kivo-asset://app/<app>/<name>, uploads and pictures made for an app under kivo-asset://file/<app>/<file>.

import { ownField } from '#base/records.ts';
import { getActiveAssetByName, readAssetBytes } from '#modules/apps/assets/service.ts';
import { type FetchServiceFile, readViewableFile, type ServiceFile } from '#modules/apps/files/viewable-file.ts';
import type { SchemeAnswer, SchemeHandler } from '#rarezaz/shell/desktop-shell.ts';

/** Answers the addresses of the scheme. What this device lacks is asked of the service. */
export function assetHandler(fetchServiceFile?: FetchServiceFile): SchemeHandler {
  const find: Readonly<Record<string, (appId: string, name: string) => Promise<ServiceFile | null>>> = {
    app: readAppAsset,
    file: (appId, fileId) => readViewableFile(appId, fileId, fetchServiceFile),
  };
  return async ({ url }) => {
    try {
      const { host, pathname, searchParams } = new URL(url);
      const [appId, ...rest] = pathname.split('/').filter(Boolean).map(decodeURIComponent);
      const name = rest.join('/');
      const found = appId && name ? await ownField(find, host)?.(appId, name) : null;
      return found ? answerWith(found, searchParams.get('filename')) : { status: 404, body: 'not found' };
    } catch (error) {
      console.error('[kivo-asset]', error);
      return { status: 500, body: 'error' };
    }
  };
}

async function readAppAsset(appId: string, name: string): Promise<ServiceFile | null> {
  const asset = await getActiveAssetByName(appId, 'app-asset', name);
  return asset && readAssetBytes(asset.id);
}

function answerWith({ bytes, mimeType }: ServiceFile, downloadName: string | null): SchemeAnswer {
  return {
    status: 200,
    headers: {
      // Uploads carry whatever type their page named.
      'Content-Type': mimeType && /^[\x20-\x7e]+$/.test(mimeType) ? mimeType : 'application/octet-stream',
      'Content-Length': String(bytes.byteLength),
      'Cache-Control': 'private, max-age=3600',
      'X-Content-Type-Options': 'nosniff',
      // An app's HTML file must never act as a page of the host.
      'Content-Security-Policy': 'sandbox',
      ...(downloadName && { 'Content-Disposition': `attachment; filename*=UTF-8''${encodeForHeader(downloadName)}` }),
    },
    body: bytes,
  };
}

const encodeForHeader = (text: string): string =>
  encodeURIComponent(text.toWellFormed()).replace(/['()*]/g, sign => `%${sign.charCodeAt(0).toString(16)}`);
