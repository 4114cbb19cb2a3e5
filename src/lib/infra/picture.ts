import type { SharpOptions } from 'sharp';

/** How the files begin, in Latin-1: PNG, JPEG, GIF and WebP. */
const PICTURE = /^(\x89PNG|\xff\xd8\xff|GIF8|RIFF.{4}WEBP)/s;

/** 8000 × 6000 pixels and a little more. Some files are decoded as a whole, with up to 8 bytes for each pixel. */
const MAX_PIXELS = 50_000_000;

/**
 * Opens a picture that came from an app. Not an SVG, whatever type it claims to have: drawing one of a kilobyte can
 * take minutes, and can't be aborted.
 */
export async function openPicture(bytes: Uint8Array, options?: SharpOptions) {
  if (!PICTURE.test(Buffer.from(bytes.subarray(0, 12)).toString('latin1'))) {
    throw new Error('not a PNG, JPEG, GIF or WebP picture');
  }
  // Imported lazily: sharp's native code doesn't load on every machine.
  const { default: sharp } = await import('sharp');
  return sharp(bytes, { limitInputPixels: MAX_PIXELS, ...options });
}
