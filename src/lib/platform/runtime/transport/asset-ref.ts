/*
 * Reads "asset:" references strictly, answering null for whatever does not fit the form, and
 * appends a download name to URLs under the same query key that the parser accepts.
 */
import { decodeUrlText, encodeUrlText } from '#base/url-text.ts';

/** A parsed "asset:name" reference, optionally with a download file name. */
export interface AssetRef {
  name: string;
  downloadAs?: string;
}

const QUERY = 'filename=';

export function parseAssetRef(text: string): AssetRef | null {
  if (!text.startsWith('asset:')) return null;
  const [path = '', ...queries] = text.slice('asset:'.length).trim().split('?');
  const name = path.trim();
  if (name === '' || name.includes('/')) return null;
  if (queries.length === 0) return { name };
  // Puts back question marks that belong to the file name: "asset:a?filename=b?c" gives the query
  // "filename=b?c".
  const query = queries.join('?');
  if (!query.startsWith(QUERY) || query.includes('&')) return null;
  const downloadAs = decodeUrlText(query.slice(QUERY.length)).trim();
  return downloadAs === '' ? null : { name, downloadAs };
}

export function withDownloadName(url: string, name: string | null | undefined): string {
  return name ? `${url}${url.includes('?') ? '&' : '?'}${QUERY}${encodeUrlText(name)}` : url;
}
