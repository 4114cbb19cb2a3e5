/*
 * Shrinks a picture to a small WebP preview, provided that its claimed type is listed and there is
 * no Cloudflare environment.
 */
import { getKivoCloudflareEnv } from '#infra/cloud-env.ts';
import { openPicture } from '#infra/picture.ts';

const THUMB_MAX_EDGE = 128;
const THUMB_WEBP_QUALITY = 80;
const THUMB_MIMES = ['image/png', 'image/jpeg', 'image/webp', 'image/gif'];

/** Returns a WebP thumbnail, or undefined on any failure: thumbnails are optional. */
export async function generateThumbnail(bytes: Uint8Array, mimeType: string | null): Promise<Uint8Array | undefined> {
  if (!THUMB_MIMES.includes((mimeType ?? '').toLowerCase()) || getKivoCloudflareEnv()) return undefined;
  try {
    const picture = await openPicture(bytes, { failOn: 'error' });
    // The rotation is applied to the pixels because sharp drops the metadata that records it. A
    // picture of 1000 by 500 becomes 128 by 64.
    return await picture
      .autoOrient()
      .resize(THUMB_MAX_EDGE, THUMB_MAX_EDGE, { fit: 'inside', withoutEnlargement: true })
      .webp({ quality: THUMB_WEBP_QUALITY })
      .toBuffer();
  } catch {
    return undefined;
  }
}
