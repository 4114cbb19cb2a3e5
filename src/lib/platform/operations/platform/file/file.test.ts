/*
 * Runs the parseExcel and extractText operations on files built in memory, and checks
 * wordXmlToText directly. Most tests go through a helper that stores the file for one tenant and
 * app, then looks the operation up in the registry and runs it with the new file's ID. The
 * platform data is opened before each test and closed after it, and both helpers rely on the user
 * and apps added in between. Spies, environment stubs and the installed host are global, so they
 * are undone after each test.
 */
import { utils, write } from '@e965/xlsx';
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { FsObjectStore } from '#infra/storage/fs-object-store.ts';
import { saveFile } from '#modules/apps/files/store.ts';
import { runOperation } from '#platform/operations/operation.ts';
import { PLATFORM_BY_NAME } from '#platform/operations/registry.ts';
import { cidFont, pdf } from '#test/documents/pdf.ts';
import { addApp, addUser, openPlatformData } from '#test/support/data/platform-data.ts';
import { zipBomb } from '#test/support/zip-bomb.ts';
import { installRarezazHost, type RarezazHost } from '../rarezaz/rarezaz-host.ts';
import { wordXmlToText } from './document-text.ts';

let data: ReturnType<typeof openPlatformData>;
beforeEach(async () => {
  data = openPlatformData();
  await addUser('ada');
  // Files are saved for 'app' by default. 'other' belongs to the same user and serves to show that
  // a file can't be read through a different app.
  for (const id of ['app', 'other']) await addApp(id, 'ada');
});
afterEach(() => {
  // Runs after failed tests too, so a stubbed time zone or a host with another system language
  // can't change the results of the tests that follow.
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
  installRarezazHost(null);
  data.close();
});

/**
 * Stores the content as a file and runs the operation on it. A string is stored as UTF-8, so a
 * test of another encoding has to pass bytes. A null type means that the file was saved without a
 * MIME type.
 */
async function call(
  operation: string,
  file: [name: string, type: string | null, content: string | Uint8Array],
  params = {},
) {
  const [name, mimeType, content] = file;
  const bytes = typeof content === 'string' ? strToU8(content) : content;
  const { id: fileId } = await saveFile({ tenantId: 'ada', appId: 'app', name, mimeType, bytes });
  return run(operation, { fileId, ...params });
}
/**
 * Separate from the saving, so that a test can reuse one file, ask through another app or name a
 * file that doesn't exist.
 */
function run(operation: string, params: object, appId = 'app') {
  const record = PLATFORM_BY_NAME.get(`platform.file.${operation}`);
  if (!record) throw new Error(`no operation ${operation}`);
  return runOperation(record, params, { tenantId: 'ada', appId });
}

/** Writes dates in UTC. */
function workbook(sheets: Record<string, unknown[][]>): Uint8Array {
  const book = utils.book_new();
  for (const [name, rows] of Object.entries(sheets)) {
    // Null values leave their cell out of the sheet. A cell object with its own type, value and
    // format is taken as it is, which the date test uses.
    utils.book_append_sheet(book, utils.aoa_to_sheet(rows, { UTC: true, cellDates: true }), name);
  }
  return write(book, { type: 'buffer', bookType: 'xlsx' });
}

test('columns without any value are dropped', async () => {
  // Puts the value in column 16,384, the last one an Excel sheet can have. Generated header names
  // carry the column's number counted from 1, hence __EMPTY_16384. 'note' stays although it has no
  // values, because its header is one.
  const stray = [...Array(16_383), 'stray'];
  const rows = [['name', null, 'note', null], ['Ada'], stray];
  expect(await call('parseExcel', ['x.xlsx', null, workbook({ S: rows })])).toMatchObject({
    headers: ['name', 'note', '__EMPTY_16384'],
    rows: [{ name: 'Ada', note: null, __EMPTY_16384: null }, { __EMPTY_16384: 'stray' }],
  });
  // The header line has 20,001 empty fields above 20,000 rows. Only the first column ever holds a
  // value, so one column is left instead of some 400 million cells.
  const csv = ','.repeat(20_000) + '\na'.repeat(20_000);
  expect(await call('parseExcel', ['x.csv', null, Buffer.from(csv)])).toMatchObject({ headers: ['__EMPTY_1'] });
  // Here 20,000 columns have a header, so they can't be dropped, and the table is refused for its
  // size.
  const wide = `${'a,'.repeat(20_000)}\n${'a\n'.repeat(20_000)}`;
  await expect(call('parseExcel', ['x.csv', null, Buffer.from(wide)])).rejects.toThrow('20000 rows of 20000 columns');
});

test('a sheet becomes a record for each row, with warnings for odd headers', async () => {
  const rows = [
    ['A title'],
    [' Name ', null, 'Name', '__proto__'],
    ['a', 'b', 'c', 1],
    [],
    ['d', null, null, null, 'beyond'],
  ];
  // headerRow counts from 0, so 1 skips the title line.
  const result = await call('parseExcel', ['x.xlsx', null, workbook({ S: rows })], { headerRow: 1 });
  // The empty row isn't counted in totalRows. 'beyond' stands to the right of the last header, so
  // its column gets a generated name.
  expect(result).toEqual({
    headers: ['Name', '__EMPTY_2', 'Name', '__proto__', '__EMPTY_5'],
    rows: [expect.any(Object), expect.any(Object)],
    sheetName: 'S',
    totalRows: 2,
    warnings: [
      "column 2 has an empty header — renamed to '__EMPTY_2'",
      "duplicate header 'Name' (column 3) — later columns overwrite earlier ones in each row",
      "column 5 has an empty header — renamed to '__EMPTY_5'",
    ],
  });
  // Compared as JSON because that lists own properties in order: '__proto__' has to be a real key
  // of the record, not its prototype. It also shows that the later 'Name' column wins even when it
  // is empty, so 'd' in the second row gives way to null.
  expect(JSON.stringify((result as { rows: unknown }).rows)).toBe(
    '[{"Name":"c","__EMPTY_2":"b","__proto__":1,"__EMPTY_5":null},{"Name":null,"__EMPTY_2":null,"__proto__":null,"__EMPTY_5":"beyond"}]',
  );
});

// The cells fill B2:C4. The stated sizes are too small, too narrow, or the whole grid of about 17
// billion cells, so the reader can neither rely on the size nor walk through all of it.
test.each(['A1', 'B2:B3', 'A1:XFD1048576'])('a sheet is read completely even if its dimension says %s', async size => {
  const entries = unzipSync(workbook({ S: [[], [null, 'a', 'b'], [null, 1], [null, null, 2]] }));
  const sheet = 'xl/worksheets/sheet1.xml';
  // Each size starts with a letter, so '$1' in the replacement can't run together with a digit and
  // name another group.
  const xml = strFromU8(entries[sheet] as Uint8Array).replace(/(<dimension ref=")[^"]+/, `$1${size}`);
  const file = zipSync({ ...entries, [sheet]: strToU8(xml) });
  expect(await call('parseExcel', ['x.xlsx', null, file])).toMatchObject({
    headers: ['a', 'b'],
    rows: [
      { a: 1, b: null },
      { a: null, b: 2 },
    ],
    warnings: [],
  });
});

test('dates are the same in every time zone', async () => {
  const dates = [new Date('2024-03-01T00:00:00Z'), new Date('2024-03-01T00:06:06Z')];
  // A number in a date format that lies far beyond the last possible date. It is read as null
  // rather than as an invalid date.
  const beyondAll = { t: 'n', v: 4901234567894, z: 'm/d/yy' };
  const file = workbook({
    S: [
      ['day', 'moment', 'none'],
      [...dates, beyondAll],
    ],
  });
  // Midnight gives a plain date, any other time a full UTC timestamp.
  expect(await call('parseExcel', ['x.xlsx', null, file])).toMatchObject({
    rows: [{ day: '2024-03-01', moment: '2024-03-01T00:06:06.000Z', none: null }],
  });
  // Without coercion the serial number comes through: 45352 days in the 1900 calendar is
  // 2024-03-01.
  expect(await call('parseExcel', ['x.xlsx', null, file], { coerceDates: false })).toMatchObject({
    rows: [{ day: 45352 }],
  });
});

test.each([false, true])('times of day and durations are read as shown (1904 calendar: %s)', async date1904 => {
  // Each entry is the stored number of days, the cell format and the expected value. 1.0625 days
  // are 25.5 hours, so '[h]:mm' gives 25:30. 45352.5 in 'h:mm' has whole days as well and becomes
  // a timestamp. The 1904 calendar moves dates by 1,462 days, from 2024-03-01 to 2028-03-02, but
  // leaves times and durations alone.
  const cells = [
    [0.3958333333, 'h:mm', '09:30'],
    [0.3959490741, '[$-409]h:mm:ss\\ AM/PM', '09:30:10'],
    [0, 'h" Uhr"', '00:00'],
    [1.0625, '[h]:mm', '25:30'],
    [75, '[hh]:mm:ss', '1800:00'],
    [-0.0625, '[h]:mm', '-01:30'],
    [58.32 / 86_400, 'mm:ss.00', '00:00:58.32'],
    [45352.5, 'h:mm', `20${date1904 ? '28-03-02' : '24-03-01'}T12:00:00.000Z`],
    ['closed', 'h:mm', 'closed'],
    [4901234567894, 'h:mm', null],
    [2, 'd/m/yy', date1904 ? '1904-01-03' : '1900-01-02'],
  ];
  const sheet = utils.aoa_to_sheet([
    ['time'],
    ...cells.map(([v, z]) => [{ t: typeof v === 'string' ? 's' : 'n', v, z }]),
  ]);
  // The calendar is a property of the workbook, not of a cell, so the same numbers are written in
  // both runs.
  const book = { ...utils.book_new(sheet), Workbook: { WBProps: { date1904 } } };
  const { rows } = (await call('parseExcel', ['x.xlsx', null, write(book, { type: 'buffer' })])) as { rows: object[] };
  expect(rows).toEqual(cells.map(([, , time]) => ({ time })));
});

test('a duration in an OpenDocument sheet keeps its sign', async () => {
  // The cell's start tag is left open here: each value brings the remaining attributes, the
  // closing bracket and the cell's text.
  const row = (value: string) => `<table:table-row><table:table-cell ${value}</table:table-cell></table:table-row>`;
  const rows = [
    'office:value-type="string"><text:p>time</text:p>',
    'office:value-type="time" office:time-value="-PT01H30M00S"><text:p>-01:30</text:p>',
  ].map(row);
  const sheet = `<table:table table:name="S">${rows.join('')}</table:table>`;
  const file = `<?xml version="1.0"?><office:document><office:spreadsheet>${sheet}</office:spreadsheet></office:document>`;
  expect(await call('parseExcel', ['x.fods', null, file])).toMatchObject({ rows: [{ time: '-01:30' }] });
});

test('a chart sheet is empty', async () => {
  const entries = unzipSync(workbook({ Diagram: [['a']], S: [['a'], [1]] }));
  const parts = 'xl/_rels/workbook.xml.rels';
  // A string pattern replaces only the first match, so the first sheet turns into a chart sheet
  // and 'S' stays a worksheet.
  const asDiagram = strFromU8(entries[parts] as Uint8Array).replace('/worksheet"', '/chartsheet"');
  const file = zipSync({ ...entries, [parts]: strToU8(asDiagram) });
  const nothing = { headers: [], rows: [], totalRows: 0, sheetName: 'Diagram', warnings: ["sheet 'Diagram' is empty"] };
  // The first sheet is the default even if it is empty. There is no silent move to the next one
  // with data.
  expect(await call('parseExcel', ['x.xlsx', null, file])).toEqual(nothing);
  expect(await call('parseExcel', ['x.xlsx', null, file], { sheet: 'S' })).toMatchObject({ rows: [{ a: 1 }] });
});

test.each(['utf8', 'latin1'] as const)('cells of an HTML table in %s named .xls keep their text', async encoding => {
  // Tokyo is nine hours ahead of UTC, so a date read as local midnight and written in UTC would
  // slip to the day before. The text 2024/3/1 has to come back untouched, as do the zeros of 007.
  vi.stubEnv('TZ', 'Asia/Tokyo');
  const page =
    '<table><tr><th>Größe</th><th>Tag</th><th>n</th></tr><tr><td>007</td><td>2024/3/1</td><td>5,50</td></tr></table>';
  expect(await call('parseExcel', ['x.xls', 'application/vnd.ms-excel', Buffer.from(page, encoding)])).toMatchObject({
    rows: [{ Größe: '007', Tag: '2024/3/1', n: 5.5 }],
  });
});

// Sheet indexes count from 0, and names are matched with their case. An unknown sheet falls back
// to the first one with a warning instead of failing.
test.each([
  [{ sheet: 'B' }, 'B', []],
  [{ sheet: 1 }, 'B', []],
  [{ sheet: 5 }, 'A', ['sheet index 5 out of range (workbook has 2 sheet(s)) — fell back to first']],
  [{ sheet: 'b' }, 'A', ["sheet 'b' not found (available: A, B) — fell back to first"]],
  [{ headerRow: 1 }, 'A', ['headerRow=1 exceeds total rows (1) — returning empty']],
])('with %j the sheet is %s', async (params, sheetName, warnings) => {
  const file = workbook({ A: [['a']], B: [['b']] });
  expect(await call('parseExcel', ['x.xlsx', null, file], params)).toMatchObject({ sheetName, warnings });
});

test('a CSV file becomes records', async () => {
  // Covers the byte order mark, a line break and doubled quotes inside quoted fields, and a blank
  // line that isn't a record. An empty field is null, but a single space stays, and NaN remains
  // text.
  const csv = '\ufeffa,b,c,d\n1.5,true,,"x\n,y"\n\n-2,"say ""no""",NaN, \n';
  expect(await call('parseExcel', ['x', 'text/plain', csv], { sheet: 'S' })).toEqual({
    headers: ['a', 'b', 'c', 'd'],
    rows: [
      { a: 1.5, b: true, c: null, d: 'x\n,y' },
      { a: -2, b: 'say "no"', c: 'NaN', d: ' ' },
    ],
    sheetName: 'x',
    totalRows: 2,
    warnings: ["'sheet' parameter ignored for CSV input (file is single-sheet)"],
  });
});

/**
 * Marks a column that stays text as a whole, so that the expected values are the cells as written.
 */
const TEXT = null;

// Gives the cells of one column and what they become in a file separated by commas and in one
// separated by semicolons. '12,800' is 12800 between commas, but between semicolons the comma
// could be a decimal one, so the column stays text. Values that a number would damage stay text as
// well: the zeros of 007, the plus sign of a phone number, the last digit of 1.10, or 20 digits
// that exceed a double's precision.
test.each<[cells: string, betweenCommas: unknown[] | null, betweenSemicolons: unknown[] | null]>([
  ['12.50 · 3.25 · 1,234.50 · 100', [12.5, 3.25, 1234.5, 100], [12.5, 3.25, 1234.5, 100]],
  ['1,23,456.00 · 950.00', [123456, 950], [123456, 950]],
  ["12.50 · 1'234.50", [12.5, 1234.5], [12.5, 1234.5]],
  ['12,50 · 1.234,50 · 1.234', [12.5, 1234.5, 1234], [12.5, 1234.5, 1234]],
  ['12,50 · 1\u202f234,50 · 601 234 567', [12.5, 1234.5, '601 234 567'], [12.5, 1234.5, '601 234 567']],
  ['12,800 · 980', [12800, 980], TEXT],
  ['1.250 · 12.300 · 980', [1.25, 12.3, 980], TEXT],
  ['1.250 · 0.125', [1.25, 0.125], [1.25, 0.125]],
  ['1.250 · 12,50 €', [1250, '12,50 €'], [1250, '12,50 €']],
  ['1,3 · 2,4 · 5', TEXT, [1.3, 2.4, 5]],
  ['3,4,5 · 12,10', TEXT, TEXT],
  ['5 · 1.4.2024 · 1,3,5', [5, '1.4.2024', '1,3,5'], [5, '1.4.2024', '1,3,5']],
  ['1.2e-05 · 1e+05 · .5', [0.000012, 100_000, 0.5], [0.000012, 100_000, 0.5]],
  ['1,2e-05 · ,5', TEXT, [0.000012, 0.5]],
  ['1.250e+03 · 1e+999', [1250, '1e+999'], [1250, '1e+999']],
  [' 3.50 · 2.25 ', [3.5, 2.25], [3.5, 2.25]],
  ['3.0 · 12.25', [3, 12.25], [3, 12.25]],
  ['0.3333333333333333 · .3333333432674408', [1 / 3, 0.3333333432674408], [1 / 3, 0.3333333432674408]],
  ['12E4 · 13', ['12E4', 13], ['12E4', 13]],
  ['007 · 12', TEXT, TEXT],
  ['+33612345678', TEXT, TEXT],
  ['1.9 · 1.10 · 2', TEXT, TEXT],
  ['1.2.3 · 1.10', TEXT, TEXT],
  ['192.168.178.100 · 192.168.178.101', TEXT, TEXT],
  ['12345678901234567890 · 5', TEXT, TEXT],
  ['TRUE · false · True · yes', [true, false, true, 'yes'], [true, false, true, 'yes']],
])('a column of the texts %s', async (cells, betweenCommas, betweenSemicolons) => {
  const texts = cells.split(' · ');
  const typed = async (delimiter: string) => {
    // Other columns matter only if they have decimal commas.
    const table = [['x', 'other', 'another'], ...texts.map(text => [text, '7,8', '1.2'])];
    // Each cell is quoted, so that a comma within a number isn't taken for a separator.
    const csv = table.map(row => row.map(cell => `"${cell}"`).join(delimiter)).join('\n');
    const { rows } = (await call('parseExcel', ['x.csv', null, csv])) as { rows: { x: unknown }[] };
    return rows.map(({ x }) => x);
  };
  expect(await typed(',')).toEqual(betweenCommas ?? texts);
  expect(await typed(';')).toEqual(betweenSemicolons ?? texts);
  // A tab says nothing about the decimal sign, so numbers are expected only where both other files
  // give them.
  expect(await typed('\t')).toEqual((betweenCommas && betweenSemicolons) ?? texts);
});

test.each([
  ['x.tsv', 'text/tab-separated-values', 'utf8'],
  ['x.xls', 'application/vnd.ms-excel', 'latin1'],
  ['x.xls', null, 'utf16le'],
] as const)('tab-separated text named %s (%s) in %s keeps its cells', async (name, type, encoding) => {
  const text = '\ufeffName\tPLZ\tTag, Monat\nMüller, A\t01234\t03/04/2024\n';
  // Latin-1 has no byte order mark, so the mark is cut off before encoding.
  const bytes = Buffer.from(encoding === 'latin1' ? text.slice(1) : text, encoding);
  // The commas in the header and the name must not win over the tabs. 03/04/2024 stays text, since
  // it could be in March or April.
  expect(await call('parseExcel', [name, type, bytes])).toMatchObject({
    rows: [{ Name: 'Müller, A', PLZ: '01234', 'Tag, Monat': '03/04/2024' }],
  });
});

// The expected values are those of column b alone. With '12,50' in another column, '1.250' could
// mean 1.25 or 1250 and stays text, while the commas in an address don't count as decimal ones. An
// unclosed quote takes in the rest of the file, and the warning counts its row from 1, including
// the header.
test.each([
  ['mixed line endings', 'a,b\r\n1,x\n2,"y\r\nz"\r3,x\r\n', ['x', 'y\nz', 'x'], []],
  ['a line for spreadsheet programs', 'sep=|\r\na|b\r\n1|x;y,z\r\n', ['x;y,z'], []],
  ['a tab in a header', 'a\tx;b\n1;x\n', ['x'], []],
  ['tabs, and more commas', 'a,c,d\tb\n1,2,3\tx\n', ['x'], []],
  ['decimal commas everywhere', 'a;b;c\n1,5;2,5;3,5\n1,5;2,5;3,5', [2.5, 2.5], []],
  ['decimal commas in another column', 'a,b\n"12,50",1.250\n"3,25",980', ['1.250', '980'], []],
  ['prices in euros in another column', 'a,b\n"12,50 €",1.250\n"3,25 €",980', ['1.250', '980'], []],
  ['addresses in other columns', 'a,b,c\n192.168.178.100,"1,250","45,46 High Street"', [1250], []],
  ['lines of separators at the end', 'a,b\n,x\n,,,,\n,,,,\n', ['x'], []],
  ['an unclosed quote', 'a,b\n1,x\n2,"y\n3,z', ['x', 'y\n3,z'], [expect.stringContaining('row 3 has a quote')]],
])('a CSV file with %s', async (_, csv, values, warnings) => {
  const result = (await call('parseExcel', ['x.csv', null, csv])) as { rows: { b: unknown }[] };
  expect(result).toMatchObject({ warnings });
  expect(result.rows.map(({ b }) => b)).toEqual(values);
});

// The content decides, not the name: a PDF named .xls is refused, and so is a .docx, although it
// is a ZIP archive like a workbook.
test.each([
  ['x.png', Buffer.from('89504e470d0a1a0a0000000d49484452', 'hex')],
  ['x.xls', '%PDF-1.7\n'],
  ['x.svg', '<svg><text>a</text></svg>'],
  ['x.docx', zipSync({ 'word/document.xml': strToU8('<w:p>a</w:p>') })],
  ['x.doc', Buffer.from('d0cf11e0a1b11ae1', 'hex')],
])('%s is refused as a table', async (name, content) => {
  const message = expect.stringContaining(`'${name}' is not a workbook or CSV file`);
  const refusal = { code: 'file_unsupported_format', message };
  await expect(call('parseExcel', [name, null, content])).rejects.toMatchObject(refusal);
});

test.each([
  ['ja-JP', 'e697a5e69cac', '日本'],
  ['ja-JP', '93fa967b8740', '日本①'],
  ['zh-CN', 'd6d0cec4', '中文'],
  ['de-DE', '4772f6df652080', 'Größe €'],
  ['zh-TW', 'a4a4a4e5', '中文'],
  ['ru-RU', 'cceef1eae2e0', 'Москва'],
  ['ja-JP', 'fffee5652c67', '日本'],
  ['en-US', 'feff65e5672c', '日本'],
  ['de-DE', '47ff72c3b6c39f65', 'G\ufffdröße'],
])('on a %s system, the CSV bytes %s read as %s', async (language, hex, header) => {
  // The cast is needed because this host offers nothing but the system language.
  installRarezazHost({ systemLanguage: () => language } as RarezazHost);
  // The file is a single header cell, so the header alone shows which encoding was chosen. Bytes
  // that are valid UTF-8 are read as such even on a Japanese system.
  expect(await call('parseExcel', ['x.csv', null, Buffer.from(hex, 'hex')])).toMatchObject({ headers: [header] });
});

const songti = cidFont('STSong-Light', 'UniGB-UCS2-H', 'GB1');

/**
 * Holds just the one entry that readDocx asks for.
 */
const docx = (body: string) => zipSync({ 'word/document.xml': strToU8(body) });

// The first file is read as a PDF despite its Word MIME type, because the PDF rule comes earlier.
// In late.txt the zero byte is at index 4096, just past the part that is searched for one.
test.each<[string, string | null, string | Uint8Array, object]>([
  [
    'a.pdf',
    'application/msword',
    pdf('BT /F 9 Tf (Hello) Tj ET'),
    { text: 'Hello', meta: { format: 'pdf', pages: 1 } },
  ],
  ['发票.pdf', null, pdf('BT /F 9 Tf <4e2d6587> Tj ET', songti), { text: '中文' }],
  ['a.docx', null, docx('<w:p>Hi</w:p>'), { text: 'Hi', meta: { format: 'docx', pages: null } }],
  ['notes', null, 'é', { text: 'é', totalChars: 1, truncated: false, meta: { format: 'text', mimeType: null } }],
  ['old.txt', null, Buffer.from('In Köln regnet es heute', 'latin1'), { text: 'In Köln regnet es heute' }],
  ['empty.txt', null, '', { text: '', totalChars: 0 }],
  ['late.txt', null, `${'x'.repeat(4096)}\0`, { totalChars: 4097 }],
])('the text of %s (%s) is read', async (name, type, content, result) => {
  expect(await call('extractText', [name, type, content])).toMatchObject(result);
});

// The last file is one byte over 20 MB and consists of zeros. Its error code shows that the size
// is checked before the content, which would be refused as binary.
test.each<[string, string | null, string | Uint8Array, string, string]>([
  ['a.txt', 'image/png', '', 'file_is_image', 'is an image'],
  ['a.csv', null, 'a', 'file_is_spreadsheet', 'is a spreadsheet'],
  ['report.doc', 'text/plain', 'a', 'file_unsupported_format', 'legacy/binary office format'],
  ['data.bin', 'application/octet-stream', 'a', 'file_unsupported_format', "type ('application/octet-stream')"],
  ['a.pdf', null, 'no pdf', 'file_unsupported_format', 'could not be parsed as a PDF'],
  ['a.pdf', null, pdf(''), 'file_no_text_layer', 'no extractable text layer'],
  ['a.docx', null, 'no archive', 'file_unsupported_format', 'could not be read as a .docx'],
  ['a.docx', null, zipSync({ x: strToU8('') }), 'file_unsupported_format', 'could not be read as a .docx'],
  ['a.txt', null, 'a\0', 'file_unsupported_format', 'looks like a binary file'],
  ['a.txt', null, new Uint8Array([65, 66, 0xff]), 'file_unsupported_format', 'is not valid UTF-8 text'],
  ['a.txt', null, new Uint8Array(20 * 1024 * 1024 + 1), 'file_too_large', '(max 20 MB)'],
])('%s (%s) is refused: %#', async (name, type, content, code, message) => {
  const refusal = expect.objectContaining({ code, message: expect.stringContaining(message) });
  await expect(call('extractText', [name, type, content])).rejects.toEqual(refusal);
});

test('a zip bomb is refused, whatever sizes it declares', async () => {
  const bomb = zipBomb('word/document.xml');
  // readDocx turns every failure to unpack into the same refusal, so the limit shows up here as an
  // unreadable document.
  await expect(call('extractText', ['a.docx', null, bomb])).rejects.toMatchObject({ code: 'file_unsupported_format' });
  await expect(call('parseExcel', ['a.xlsx', null, bomb])).rejects.toThrow('too large when unpacked');
  // The parser would unpack an archive of this name, without the limit.
  const nested = zipSync({ 'Index.zip': new Uint8Array(workbook({ Inner: [['a']] })) });
  // The inner workbook is a valid one, so a result instead of an error would mean that it had been
  // unpacked.
  await expect(call('parseExcel', ['a.xlsx', null, nested])).rejects.toThrow();
});

test('a long text is paged, and only readable by its own app', async () => {
  const file = await saveFile({
    tenantId: 'ada',
    appId: 'app',
    name: 'a',
    mimeType: null,
    bytes: strToU8('x'.repeat(250)),
  });
  // Returns the length of the piece, whether more text follows and the full length. From offset
  // 150 the 100 characters end exactly at 250, so nothing is cut off, and an offset past the end
  // gives an empty text instead of an error.
  const window = async (offset: number, appId?: string) => {
    const { text, truncated, totalChars } = (await run(
      'extractText',
      { fileId: file.id, offset, maxChars: 100 },
      appId,
    )) as { text: string; truncated: boolean; totalChars: number };
    return [text.length, truncated, totalChars];
  };
  expect(await window(0)).toEqual([100, true, 250]);
  expect(await window(150)).toEqual([100, false, 250]);
  expect(await window(300)).toEqual([0, false, 250]);
  // Another app gets the same error code as for a file that doesn't exist.
  await expect(window(0, 'other')).rejects.toMatchObject({ code: 'file_not_found' });
  await expect(run('parseExcel', { fileId: 'gone' })).rejects.toThrow('File not found: gone');
});

test('concurrent calls load one file at a time', async () => {
  // Taken before the spy replaces the method, which would otherwise call itself.
  const read = FsObjectStore.prototype.get;
  let held = 0;
  let peak = 0;
  vi.spyOn(FsObjectStore.prototype, 'get').mockImplementation(async function (this: FsObjectStore, path) {
    // Counts the reads in progress. A peak of 1 means that no two overlapped, even between
    // different operations, and a final count of 0 that each one finished.
    peak = Math.max(peak, ++held);
    const bytes = await read.call(this, path);
    held--;
    return bytes;
  });
  const file = { tenantId: 'ada', appId: 'app', name: 'a.txt', mimeType: 'text/plain', bytes: strToU8('a') };
  const { id: fileId } = await saveFile(file);
  await Promise.all(['parseExcel', 'extractText', 'extractText'].map(name => run(name, { fileId })));
  expect([held, peak]).toEqual([0, 1]);
});

test('a word document keeps its lines, tabs and characters', () => {
  const xml =
    '<w:p a="1"><w:t>A&amp;lt;</w:t><w:tab/><w:br w:type="x"/></w:p><w:p/><w:p> \t</w:p><w:p>B</w:p></w:p></w:p></w:p>C';
  // The blanks in the third paragraph are dropped, and the run of paragraph ends shrinks to one
  // empty line.
  expect(wordXmlToText(xml)).toBe('A&lt;\n\nB\n\nC');
  // Unknown names and numbers that aren't characters are left as written.
  expect(wordXmlToText('&#x1F600;&#65;&quot;&nbsp;&#0;&#xD800;&#99999999999;&#x110000;')).toBe(
    '😀A"&nbsp;&#0;&#xD800;&#99999999999;&#x110000;',
  );
  // The self-closing w:del marks only the paragraph's end as deleted and must not hide what
  // follows. The tab stop, the tab within the deletion, the field code, the picture offset and the
  // fallback copy of the box must all disappear.
  const changed = `<w:p><w:pPr><w:tabs><w:tab w:val="left"/></w:tabs><w:rPr><w:del w:id="1"/></w:rPr></w:pPr>
    <w:t>Due in </w:t><w:del w:id="2"><w:r><w:delText xml:space="preserve">30</w:delText><w:tab/></w:r></w:del>
    <w:ins w:id="3"><w:t>60</w:t></w:ins><w:t> days, </w:t><w:moveFrom w:id="4"><w:t>gone</w:t></w:moveFrom>
    <w:instrText> PAGE \\* MERGEFORMAT </w:instrText><w:t>page 7</w:t><w:noBreakHyphen/><w:t>8</w:t>
    <mc:Choice><wp:posOffset>1270</wp:posOffset><w:t>, box</w:t></mc:Choice><mc:Fallback><w:t>, box</w:t></mc:Fallback></w:p>`;
  // The line breaks and indentation are only for reading the test. wordXmlToText would keep them
  // as text.
  expect(wordXmlToText(changed.replace(/\n */g, ''))).toBe('Due in 60 days, page 7-8, box');
  // Measures processor time in microseconds, so a busy machine doesn't fail the test. Each input
  // repeats an unfinished piece 500,000 times, which would take far longer than five seconds if a
  // pattern rescanned the rest from each position.
  const start = process.cpuUsage().user;
  for (const text of ['<', ' ', '<w:tab', '&#1']) wordXmlToText(text.repeat(500_000));
  expect(process.cpuUsage().user - start).toBeLessThan(5_000_000);
});
