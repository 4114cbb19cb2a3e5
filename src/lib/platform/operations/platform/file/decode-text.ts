import { isUtf8 } from 'node:buffer';

const LEGACY_ENCODINGS = new Map([
  ['ja', 'shift_jis'],
  ['zh', 'gb18030'],
]);

/**
 * Decodes a text file that doesn't name its encoding. Spreadsheet programs save CSV in the legacy encoding of the
 * system's language, which is given as a BCP 47 tag.
 */
export function decodeText(bytes: Uint8Array, language: string): string {
  return new TextDecoder(detectEncoding(bytes, language)).decode(bytes);
}

function detectEncoding(bytes: Uint8Array, language: string): string {
  if (isUtf8(bytes)) return 'utf-8';
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return 'utf-16le';
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return 'utf-16be';
  return LEGACY_ENCODINGS.get(language.toLowerCase().replace(/-.*/, '')) ?? 'windows-1252';
}
