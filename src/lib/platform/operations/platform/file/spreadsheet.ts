// Parses spreadsheets into headers and one record per row.
import type { CellObject, DenseWorkSheet, Range } from '@e965/xlsx';
import { decodeText } from '../rarezaz/decode-text.ts';
import { inflateWorkbook } from './archive.ts';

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

type Cells = readonly unknown[];
interface Sheet {
  readonly sheetName: string;
  /** Absent if there is no sheet to read. */
  readonly cells?: readonly Cells[];
}

export async function readSpreadsheet(file: SpreadsheetFile, options: SpreadsheetOptions): Promise<Spreadsheet> {
  const warnings: string[] = [];
  const { sheetName, cells } = isCsv(file)
    ? await readCsv(file, options, warnings)
    : await readWorkbook(file, options, warnings);
  const { headerRow } = options;
  if (cells && headerRow > 0 && headerRow >= cells.length) {
    warnings.push(`headerRow=${headerRow} exceeds total rows (${cells.length}) — returning empty`);
  }
  const [first, ...others] = cells?.slice(headerRow) ?? [];
  if (!first) return { headers: [], rows: [], sheetName, totalRows: 0, warnings };
  const headers = readHeaders(first, options, warnings);
  const rows = others.map(row => toRecord(headers, row, options));
  return { headers, rows, sheetName, totalRows: rows.length, warnings };
}

const isCsv = ({ name, mimeType }: SpreadsheetFile) =>
  mimeType?.includes('csv') || name.toLowerCase().endsWith('.csv') || mimeType === 'text/plain';

async function readCsv(
  { bytes, name }: SpreadsheetFile,
  { sheet, language }: SpreadsheetOptions,
  warnings: string[],
): Promise<Sheet> {
  if (sheet !== undefined) warnings.push("'sheet' parameter ignored for CSV input (file is single-sheet)");
  // Imported lazily to keep it off the startup path.
  const { default: csv } = await import('papaparse');
  const { data } = csv.parse<string[]>(decodeText(bytes, { language }), { skipEmptyLines: true });
  return { sheetName: name, cells: data.map(row => row.map(typeCell)) };
}

/** Converts a cell only if that is lossless: "007" stays a string, or postal codes would change. */
function typeCell(text: unknown): unknown {
  if (text === '') return null;
  if (text === 'true' || text === 'false') return text === 'true';
  const number = Number(text);
  return Number.isFinite(number) && String(number) === text ? number : text;
}

async function readWorkbook(
  { bytes }: SpreadsheetFile,
  { sheet, coerceDates }: SpreadsheetOptions,
  warnings: string[],
): Promise<Sheet> {
  const { read, utils } = await import('@e965/xlsx');
  // Without UTC the dates would shift with the machine's time zone.
  const options = { cellDates: coerceDates, UTC: true, dense: true, raw: isMarkup(bytes) };
  const { SheetNames: names, Sheets: sheets, bookType } = read(await inflateWorkbook(bytes), options);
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
  const range = filledRange(found['!data']);
  const cells = utils.sheet_to_json<Cells>(found, { header: 1, defval: null, blankrows: false, UTC: true, range });
  return { sheetName, cells: bookType === 'html' ? cells.map(row => row.map(typeCell)) : cells };
}

/**
 * Many programs export HTML with a workbook extension. Its cells are plain strings, and the library's type guessing
 * would drop leading zeros and shift dates.
 */
const isMarkup = (bytes: Uint8Array) => new TextDecoder().decode(bytes.subarray(0, 100)).trimStart().startsWith('<');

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

function readHeaders(cells: Cells, options: SpreadsheetOptions, warnings: string[]): string[] {
  const headers: string[] = [];
  const seen = new Set<string>();
  for (const [index, cell] of cells.entries()) {
    const text = String(coerceCell(cell, options) ?? '');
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
const toRecord = (headers: readonly string[], cells: Cells, options: SpreadsheetOptions) =>
  Object.fromEntries(headers.map((header, index) => [header, coerceCell(cells[index], options)]));

function coerceCell(cell: unknown, { coerceDates }: SpreadsheetOptions): unknown {
  if (!(cell instanceof Date) || !coerceDates) return cell ?? null;
  // A number in a date column can be out of range.
  if (Number.isNaN(cell.getTime())) return null;
  // Times are stored as fractions of a day, and the library truncates to milliseconds, so round .999 up.
  const roundingMs = cell.getUTCMilliseconds() === 999 ? 1 : 0;
  const text = new Date(cell.getTime() + roundingMs).toISOString();
  return text.endsWith('T00:00:00.000Z') ? text.slice(0, 10) : text;
}
