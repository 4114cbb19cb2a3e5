/** `encodeURIComponent` for any string: that function throws on half a surrogate pair, such as `'🎂'[0]`. */
export const encodeUrlText = (text: string): string => encodeURIComponent(text.toWellFormed());

/** Decodes percent-encoding. Returns '' if it is malformed. */
export function decodeUrlText(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return '';
  }
}
