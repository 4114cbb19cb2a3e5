// Extracts text from uploaded documents, without AI.
import { ExpectedError } from '#infra/errors.ts';
import { decodeText } from '../rarezaz/decode-text.ts';
import { readArchiveEntry } from './archive.ts';

export interface DocumentFile {
  readonly bytes: Uint8Array;
  readonly name: string;
  readonly mimeType: string | null;
  /** The system's language. */
  readonly language?: string | undefined;
}

export interface DocumentText {
  readonly text: string;
  readonly format: 'pdf' | 'docx' | 'text';
  readonly pages: number | null;
}

const SPREADSHEET_EXTS = ['xlsx', 'xls', 'csv'];
const LEGACY_DOC_EXTS = ['doc', 'ppt', 'xlsb', 'pages', 'numbers', 'key'];
/**
 * These extensions matter only when the MIME type is given and isn't a text type, such as
 * application/octet-stream for notes.md. Without a type the file counts as text anyway.
 */
const TEXTUAL_EXTS = [
  ...['txt', 'md', 'markdown', 'json', 'yaml', 'yml', 'xml', 'html', 'htm', 'css', 'js', 'ts', 'tsx', 'jsx', 'log'],
  ...['rtf', 'svg', 'ini', 'toml', 'sql'],
];

const unsupported = (name: string, reason: string) =>
  new ExpectedError(`'${name}' ${reason}`, 'file_unsupported_format');

export async function readDocumentText(file: DocumentFile): Promise<DocumentText> {
  const format = detectFormat(file);
  // The defaults come first so that the reader's result overrides them: readPdf supplies a page
  // count, the other two leave pages null.
  return { format, pages: null, ...(await READERS[format](file)) };
}

/** The first matching rule wins. */
export function detectFormat({ name, mimeType }: Omit<DocumentFile, 'bytes'>): DocumentText['format'] {
  const type = (mimeType ?? '').trim().toLowerCase();
  // Without the check for a dot, lastIndexOf would give -1 and a file named just 'pdf' would count
  // as having that extension.
  const extension = name.includes('.') ? name.slice(name.lastIndexOf('.') + 1).toLowerCase() : '';
  const typeHas = (...parts: string[]) => parts.some(part => type.includes(part));
  if (type.startsWith('image/')) {
    const reason =
      'is an image — text extraction does not apply. Use platform.ai.describeImage (vision) with this same fileId instead.';
    throw new ExpectedError(`'${name}' ${reason}`, 'file_is_image');
  }
  // Must come before the text rule, which would accept text/csv by its prefix.
  if (typeHas('spreadsheet', 'ms-excel', 'csv') || SPREADSHEET_EXTS.includes(extension)) {
    const reason =
      'is a spreadsheet — use platform.file.parseExcel with this same fileId to get structured { headers, rows } instead of flat text.';
    throw new ExpectedError(`'${name}' ${reason}`, 'file_is_spreadsheet');
  }
  if (type === 'application/pdf' || extension === 'pdf') return 'pdf';
  // Must also precede the text rule, since the MIME type of .docx contains 'openxmlformats' and so
  // matches 'xml'.
  if (typeHas('wordprocessingml') || extension === 'docx') return 'docx';
  // report.doc sent as text/plain is refused here, but a.pdf sent as application/msword has
  // already been taken as a PDF.
  if (type === 'application/msword' || LEGACY_DOC_EXTS.includes(extension)) {
    throw unsupported(
      name,
      'uses a legacy/binary office format that cannot be parsed here. Ask the user to re-save it as .docx or PDF and upload again.',
    );
  }
  const isText = type === '' || type.startsWith('text/') || typeHas('json', 'yaml', 'xml', 'javascript', 'typescript');
  if (isText || TEXTUAL_EXTS.includes(extension)) return 'text';
  throw unsupported(
    name,
    `has an unsupported type ('${mimeType}') for text extraction. Supported: PDF, .docx, and plain-text formats (txt/md/json/html/...).`,
  );
}

type Reader = (file: DocumentFile) => Promise<Pick<DocumentText, 'text'> & Partial<DocumentText>>;
const READERS: Record<DocumentText['format'], Reader> = { pdf: readPdf, docx: readDocx, text: readPlainText };

async function readPdf({ bytes, name }: DocumentFile) {
  const { readPdfText } = await import('./pdf-text.ts');
  const { text, pages } = await readPdfText(bytes).catch(() => {
    throw unsupported(name, 'could not be parsed as a PDF (corrupt or password-protected).');
  });
  if (text.trim() === '') {
    const reason =
      'has no extractable text layer (likely a scanned/image-only PDF). Use platform.ai.describeImage on a screenshot/image version instead, or ask the user for a text-based export.';
    throw new ExpectedError(`'${name}' ${reason}`, 'file_no_text_layer');
  }
  return { text, pages };
}

async function readDocx({ bytes, name }: DocumentFile) {
  const document = await readArchiveEntry(bytes, 'word/document.xml').catch(() => {
    const reason =
      'could not be read as a .docx document (corrupt file, or a mislabeled legacy .doc). Ask the user to re-save it as .docx or PDF.';
    throw unsupported(name, reason);
  });
  return { text: wordXmlToText(new TextDecoder().decode(document)) };
}

/**
 * Not part of the text as it reads: tracked deletions and the old place of moved text, field codes, tab stops, and the
 * second copy of a text box that is there for older programs.
 */
const HIDDEN = new Set(['w:del', 'w:delText', 'w:moveFrom', 'w:instrText', 'w:tabs', 'mc:Fallback']);
const CHARACTERS = new Map([
  ['w:tab', '\t'],
  ['w:br', '\n'],
  ['w:cr', '\n'],
  ['w:noBreakHyphen', '-'],
]);

/**
 * Replaces each tag with the character it stands for, if any, and keeps the text after it unless a
 * hidden element is open. An unclosed tag matches up to the end of the input; otherwise a long run
 * of '<' would be scanned again from each one.
 */
export function wordXmlToText(xml: string): string {
  let hiddenDepth = 0;
  // Each match is a tag and the text after it. The input is untrusted, so every pattern here runs in linear time.
  const plain = xml.replace(/<(\/?)([^\s/>]*)([^>]*)(?:>|$)([^<]*)/g, (_, slash, name: string, rest, text) => {
    const isEmpty = rest.endsWith('/');
    // A self-closing tag has no end tag to lower the depth again, so counting a self-closing w:del
    // among the paragraph properties would hide the rest of the document.
    if (HIDDEN.has(name) && !isEmpty) hiddenDepth += slash ? -1 : 1;
    if (hiddenDepth > 0) return '';
    if (slash) return (name === 'w:p' ? '\n' : '') + text;
    if (isEmpty) return (CHARACTERS.get(name) ?? '') + text;
    // The positions and sizes of pictures.
    return name.startsWith('wp') ? '' : text;
  });
  // The lookbehind lets a match start only at the beginning of a run of blanks, so a long run
  // without a line break isn't rescanned from each position. Blanks go first, so that lines
  // holding nothing else count as empty when line breaks are collapsed.
  return decodeXmlEntities(plain)
    .replace(/(?<![ \t])[ \t]+\n/g, '\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}

const ENTITIES: Readonly<Record<string, string>> = { quot: '"', apos: "'", lt: '<', gt: '>', amp: '&' };

/** Single pass, so that `&amp;lt;` isn't decoded twice. */
export function decodeXmlEntities(text: string): string {
  return text.replace(/&(?:#x([0-9A-Fa-f]+)|#([0-9]+)|(quot|apos|lt|gt|amp));/g, (reference, hex, decimal, name) => {
    if (name) return ENTITIES[name] ?? reference;
    const code = hex ? Number.parseInt(hex, 16) : Number(decimal);
    // String.fromCodePoint throws above 0x10ffff, and zero and lone surrogates aren't XML
    // characters. Such references stay in the text as written.
    const isCharacter = code > 0 && code <= 0x10ffff && !(code >= 0xd800 && code <= 0xdfff);
    return isCharacter ? String.fromCodePoint(code) : reference;
  });
}

const PROBE = 4096;
const MAX_UNREADABLE_FRACTION = 0.05;

async function readPlainText({ bytes, name, language }: DocumentFile) {
  if (bytes.subarray(0, PROBE).includes(0)) throw unsupported(name, 'looks like a binary file, not text.');
  // A character takes up to four bytes.
  const start = new TextDecoder().decode(bytes.subarray(0, 4 * PROBE)).slice(0, PROBE);
  // Cutting at 16,384 bytes may split the last character, but valid UTF-8 of that length gives at
  // least 5,460 code units, so the slice to 4,096 has already dropped the damaged end.
  const unreadable = start.split('\ufffd').length - 1;
  // An empty file passes, as 0 > 0 is false. One bad byte among 23 characters passes (1 against
  // 1.15), one among three doesn't (1 against 0.15).
  if (unreadable > start.length * MAX_UNREADABLE_FRACTION) {
    throw unsupported(name, 'is not valid UTF-8 text (binary or unsupported encoding).');
  }
  return { text: decodeText(bytes, { language }) };
}
