// Parses spreadsheets into headers and one record per row.
import type { CellObject, DenseWorkSheet, Range } from '@e965/xlsx';
import { ExpectedError } from '#infra/errors.ts';
import { decodeText } from '../rarezaz/decode-text.ts';
import { inflateWorkbook } from './archive.ts';
import { typeCells } from './type-cells.ts';

export interface SpreadsheetOptions {
  /** Name or index. */
  readonly sheet?: string | number | undefined;
  readonly headerRow: number;
  readonly trimHeaders: boolean;
  readonly coerceDates: boolean;
  /** The system's language, which decides the encoding of a CSV file that isn't Unicode. */
  readonly language: string | undefined;
}

export interface Spreadsheet {
  readonly headers: string[];
  readonly rows: Record<string, unknown>[];
  readonly sheetName: string;
  readonly totalRows: number;
  /** Irregularities in the file and how they were handled. */
  readonly warnings: string[];
}

export interface SpreadsheetFile {
  readonly bytes: Uint8Array;
  readonly name: string;
  readonly mimeType: string | null;
}

/** Their result would be too large to return. */
const MAX_CELLS = 5_000_000;

type Cells = readonly unknown[];
interface Sheet {
  readonly sheetName: string;
  /** Absent if there is no sheet to read. */
  readonly cells?: readonly Cells[];
  /** The file has no types, so that every cell is text. */
  readonly isUntyped?: boolean;
  readonly delimiter?: string;
}

export async function readSpreadsheet(file: SpreadsheetFile, options: SpreadsheetOptions): Promise<Spreadsheet> {
  const warnings: string[] = [];
  const { sheetName, cells, isUntyped, delimiter } = await readSheet(file, options, warnings);
  const { headerRow } = options;
  if (cells && headerRow > 0 && headerRow >= cells.length) {
    warnings.push(`headerRow=${headerRow} exceeds total rows (${cells.length}) — returning empty`);
  }
  const used = cells?.slice(headerRow) ?? [];
  const [first, ...below] = used;
  if (!first) return { headers: [], rows: [], sheetName, totalRows: 0, warnings };
  // Spreadsheet programs end text tables with lines such as ",,,,".
  const others = isUntyped ? below.filter(row => row.some(cell => cell !== '')) : below;
  const columns = filledColumns(used);
  if (columns.length * others.length > MAX_CELLS) {
    const size = `${others.length} rows of ${columns.length} columns`;
    throw new ExpectedError(`'${file.name}' is too large to parse (${size}).`, 'file_too_large');
  }
  const headers = readHeaders(first, columns, options, warnings);
  const rows = (isUntyped ? typeCells(others, delimiter) : others).map(row => toRecord(headers, columns, row, options));
  return { headers, rows, sheetName, totalRows: rows.length, warnings };
}

/** Some files have a stray cell in the last of 16,384 columns. Each row would get a field for all those between. */
function filledColumns(rows: readonly Cells[]): number[] {
  const filled = new Set<number>();
  for (const row of rows) {
    // The arrays may be sparse, and `forEach` skips holes.
    row.forEach((cell, column) => {
      if (cell !== null && cell !== '') filled.add(column);
    });
  }
  return [...filled].sort((a, b) => a - b);
}

/**
 * Goes by the content, because many programs export text or HTML with a workbook's extension. The library would guess the
 * types of such cells, drop leading zeros and shift dates.
 */
async function readSheet(file: SpreadsheetFile, options: SpreadsheetOptions, warnings: string[]): Promise<Sheet> {
  const { bytes, name, mimeType } = file;
  const refuse = () => {
    const reason = 'is not a workbook or CSV file, or it is corrupt or password-protected.';
    throw new ExpectedError(`'${name}' ${reason}`, 'file_unsupported_format');
  };
  const start = Buffer.from(bytes.subarray(0, 4)).toString('hex');
  if (WORKBOOK_STARTS.some(signature => start.startsWith(signature))) {
    return readWorkbook(await inflateWorkbook(bytes), options, warnings).catch(refuse);
  }
  const text = decodeText(bytes, { language: options.language });
  const isCsv = mimeType?.includes('csv') || name.toLowerCase().endsWith('.csv') || mimeType === 'text/plain';
  if (isCsv) return readCsv(text, file, options, warnings);
  // Text holds no null characters, unlike pictures.
  if (text.startsWith('%PDF') || text.slice(0, PROBE).includes('\0')) refuse();
  if (!/^\s*</.test(text)) return readCsv(text, file, options, warnings);
  return readWorkbook(text, options, warnings).catch(refuse);
}

/** Of ZIP archives, OLE documents, and the workbooks before these. */
const WORKBOOK_STARTS = ['504b0304', 'd0cf11e0', '0900', '0902', '0904', '0908'];
const PROBE = 4096;

async function readCsv(
  text: string,
  { name }: SpreadsheetFile,
  { sheet }: SpreadsheetOptions,
  warnings: string[],
): Promise<Sheet> {
  if (sheet !== undefined) warnings.push("'sheet' parameter ignored for CSV input (file is single-sheet)");
  // Imported lazily to keep it off the startup path.
  const { default: csv } = await import('papaparse');
  // The parser expects the same line ending everywhere.
  const lines = text.replace(/\r\n?/g, '\n');
  // Such as "sep=;", which spreadsheet programs write and read.
  const [firstLine = '', separator] = /^sep=(.)\n/i.exec(lines) ?? [];
  const table = lines.slice(firstLine.length);
  // One tab alone can be part of a header.
  const hasTabs = /^[^\t\n]*\t.*\n.*\t/.test(table);
  const { data, errors, meta } = csv.parse<string[]>(table, {
    newline: '\n',
    skipEmptyLines: true,
    delimiter: separator ?? (hasTabs ? '\t' : ''),
    // Of two that fit, the first is taken: numbers can hold commas.
    delimitersToGuess: ['\t', ';', ',', '|'],
  });
  const unclosed = errors.find(({ type }) => type === 'Quotes');
  if (unclosed) {
    warnings.push(`row ${(unclosed.row ?? 0) + 1} has a quote that isn't closed — its cell may hold the rows after it`);
  }
  return { sheetName: name, cells: data, isUntyped: true, delimiter: meta.delimiter };
}

async function readWorkbook(
  content: Uint8Array | string,
  { sheet, coerceDates }: SpreadsheetOptions,
  warnings: string[],
): Promise<Sheet> {
  const { read, utils } = await import('@e965/xlsx');
  const isText = typeof content === 'string';
  // Without UTC the dates would shift with the machine's time zone.
  const options = {
    cellDates: coerceDates,
    cellNF: coerceDates,
    UTC: true,
    dense: true,
    raw: isText,
    type: isText ? 'string' : 'array',
  } as const;
  const { SheetNames: names, Sheets: sheets, Workbook: workbook, bookType } = read(content, options);
  const [first] = names;
  if (first === undefined) {
    warnings.push('workbook has no sheets');
    return { sheetName: '' };
  }
  const sheetName = chooseSheet(names, sheet) ?? first;
  if (typeof sheet === 'number' && sheet >= names.length) {
    warnings.push(`sheet index ${sheet} out of range (workbook has ${names.length} sheet(s)) — fell back to first`);
  } else if (typeof sheet === 'string' && sheet !== sheetName) {
    warnings.push(`sheet '${sheet}' not found (available: ${names.join(', ')}) — fell back to first`);
  }
  const found = sheets[sheetName] as DenseWorkSheet | undefined;
  // A chart sheet has no cells.
  if (!found?.['!data']) {
    warnings.push(`sheet '${sheetName}' is empty`);
    return { sheetName };
  }
  if (coerceDates) writeTimes(found['!data'], workbook?.WBProps?.date1904);
  const range = filledRange(found['!data']);
  const cells = utils.sheet_to_json<Cells>(found, { header: 1, blankrows: false, UTC: true, range });
  return { sheetName, cells, isUntyped: bookType === 'html' };
}

/** Cells that show only hours hold a date in the first days of the workbook's calendar. Replaces these with text. */
function writeTimes(rows: readonly (readonly CellObject[])[], startsIn1904 = false): void {
  for (const row of rows) {
    // The arrays are sparse, and `forEach` skips holes.
    row?.forEach(cell => {
      const time = timeText(cell, startsIn1904);
      // With it, `sheet_to_json` would take texts in a date column for dates.
      cell.z = '';
      if (time) Object.assign(cell, { t: 's', v: time });
    });
  }
}

/** Such as "09:30", "00:01:07.25", or "25:30" and "-01:30" for durations. */
function timeText({ v: date, z: format = '', w: shown = '' }: CellObject, startsIn1904: boolean): string | undefined {
  // A recent date has a meaning of its own, and a number can be out of range.
  if (!(date instanceof Date && date.getUTCFullYear() < 1950) || !showsOnlyTime(`${format}`)) return undefined;
  // Other workbooks count a 29 February 1900.
  const start = startsIn1904 ? Date.UTC(1904, 0) : Date.UTC(1899, 11, date.getTime() < Date.UTC(1900, 2) ? 31 : 30);
  const decimals = /s\]?\.(0+)/i.exec(`${format}`)?.[1]?.length ?? 0;
  const time = (date.getTime() - start) / 1000;
  const seconds = Number(Math.abs(time).toFixed(decimals));
  const parts = [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60, (seconds % 60).toFixed(decimals)];
  const text = parts.map(part => `${part}`.replace(/^\d(?!\d)/, '0$&')).join(':');
  // The library drops the sign in OpenDocument sheets.
  const sign = time < 0 || shown.startsWith('-') ? '-' : '';
  return sign + text.replace(/(?<=:\d\d):00$/, '');
}

/** Such as "hh:mm AM/PM" or "[h]:mm", apart from its literals, colours and language. */
function showsOnlyTime(format: string): boolean {
  const codes = format.replace(/"[^"]*"|\\.|\[(?!h+\]|m+\]|s+\])[^\]]*\]/gi, '');
  return /[hs]/i.test(codes) && !/[yd]/i.test(codes);
}

/** Computed from the cells: many programs write a dimension that cuts off rows or spans a million empty ones. */
function filledRange(rows: readonly (readonly CellObject[])[]): Range {
  let first = Number.POSITIVE_INFINITY;
  let last = 0;
  for (const row of rows) {
    // The arrays are sparse, and `forEach` skips holes.
    row?.forEach(({ v }, column) => {
      if (v === undefined) return;
      first = Math.min(first, column);
      last = Math.max(last, column);
    });
  }
  return { s: { r: 0, c: Math.min(first, last) }, e: { r: rows.length - 1, c: last } };
}

const chooseSheet = (names: readonly string[], sheet: string | number | undefined) =>
  typeof sheet === 'number' ? names[sheet] : names.find(name => name === sheet);

function readHeaders(
  cells: Cells,
  columns: readonly number[],
  options: SpreadsheetOptions,
  warnings: string[],
): string[] {
  const headers: string[] = [];
  const seen = new Set<string>();
  for (const index of columns) {
    const text = String(coerceCell(cells[index], options) ?? '');
    const isEmpty = text.trim() === '';
    const header = isEmpty ? `__EMPTY_${index + 1}` : options.trimHeaders ? text.trim() : text;
    if (isEmpty) warnings.push(`column ${index + 1} has an empty header — renamed to '${header}'`);
    if (seen.has(header)) {
      const reason = 'later columns overwrite earlier ones in each row';
      warnings.push(`duplicate header '${header}' (column ${index + 1}) — ${reason}`);
    }
    headers.push(header);
    seen.add(header);
  }
  return headers;
}

/** Built from entries, so that a header such as `__proto__` is a plain key. */
const toRecord = (headers: readonly string[], columns: readonly number[], cells: Cells, options: SpreadsheetOptions) =>
  Object.fromEntries(headers.map((header, at) => [header, coerceCell(cells[columns[at] as number], options)]));

function coerceCell(cell: unknown, { coerceDates }: SpreadsheetOptions): unknown {
  if (!(cell instanceof Date) || !coerceDates) return cell ?? null;
  // A number in a date column can be out of range.
  if (Number.isNaN(cell.getTime())) return null;
  // Times are stored as fractions of a day, and the library truncates to milliseconds, so round .999 up.
  const roundingMs = cell.getUTCMilliseconds() === 999 ? 1 : 0;
  const text = new Date(cell.getTime() + roundingMs).toISOString();
  return text.endsWith('T00:00:00.000Z') ? text.slice(0, 10) : text;
}
