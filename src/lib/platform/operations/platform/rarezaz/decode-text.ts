import { isUtf8 } from 'node:buffer';
import { getRarezazHost } from './rarezaz-host.ts';

/** The encodings of programs without Unicode, by the system's language. Elsewhere they use windows-1252. */
const LEGACY_ENCODINGS = {
  big5: ['zh-hk', 'zh-mo', 'zh-tw'],
  'euc-kr': ['ko'],
  gb18030: ['zh'],
  shift_jis: ['ja'],
  'windows-1250': ['bs', 'cs', 'hr', 'hu', 'pl', 'ro', 'sk', 'sl', 'sq'],
  'windows-1251': ['be', 'bg', 'kk', 'ky', 'mk', 'mn', 'ru', 'sr', 'tg', 'uk'],
  'windows-1253': ['el'],
  'windows-1254': ['az', 'tr', 'uz'],
  'windows-1255': ['he'],
  'windows-1256': ['ar', 'fa', 'ur'],
  'windows-1257': ['et', 'lt', 'lv'],
  'windows-1258': ['vi'],
  'windows-874': ['th'],
};

export interface TextSource {
  /** The declared encoding. */
  readonly charset?: string | undefined;
  /** The system's language, as a BCP 47 tag. It decides about text that declares no encoding and isn't Unicode. */
  readonly language?: string | undefined;
  /** The text may end within a character. */
  readonly truncated?: boolean;
  /** Keeps a byte order mark, so that the text can be saved with it. */
  readonly keepsMark?: boolean;
}

export function decodeText(bytes: Uint8Array, source: TextSource = {}): string {
  return new TextDecoder(chooseEncoding(bytes, source), { ignoreBOM: source.keepsMark === true }).decode(bytes);
}

function chooseEncoding(bytes: Uint8Array, { charset = '', language, truncated }: TextSource): string {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return 'utf-16le';
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return 'utf-16be';
  if (isEncoding(charset)) return charset;
  const lastCharacter = truncated ? bytes.findLastIndex(byte => (byte & 0xc0) !== 0x80) : bytes.length;
  const whole = bytes.subarray(0, lastCharacter);
  if (isUtf8(whole) || isDamagedUtf8(whole)) return 'utf-8';
  const tag = (language ?? getRarezazHost()?.systemLanguage() ?? 'en').toLowerCase();
  const isSpoken = (other: string) => tag === other || tag.startsWith(`${other}-`);
  return Object.entries(LEGACY_ENCODINGS).find(([, languages]) => languages.some(isSpoken))?.[0] ?? 'windows-1252';
}

/** Whether more characters beyond ASCII are valid than damaged. In a legacy encoding, most would be errors. */
function isDamagedUtf8(bytes: Uint8Array): boolean {
  let lead = 0;
  for (const character of new TextDecoder().decode(bytes)) {
    if (character > '\x7f') lead += character === '\ufffd' ? -1 : 1;
  }
  return lead > 0;
}

function isEncoding(label: string): boolean {
  try {
    return new TextDecoder(label) !== null;
  } catch {
    // An unknown label.
    return false;
  }
}
