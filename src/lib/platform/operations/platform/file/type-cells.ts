// Finds the numbers and booleans in a table that holds only text.

type Row = readonly unknown[];

/** The whole part and the decimals of numbers, by the decimal separator. Without decimals, 601 234 567 is a phone number. */
const NUMBERS = {
  // India groups as in 1,23,456.00.
  '.': /^(-?(?:\d+|[1-9]\d{0,2}(?:,\d\d)*(?:[,\s'’]\d{3})+(?=\.)))(?:\.(\d+))?$/,
  ',': /^(-?(?:\d+|[1-9]\d{0,2}(?:(?:\.\d{3})+|(?:[\s'’]\d{3})+(?=,))))(?:,(\d+))?$/,
};
/** 1.2.3 tells that 1.10 is a version, and 3,4,5 that 12,10 is a list. */
const LISTS = { '.': /^\d+(\.\d+){2,}$/, ',': /^\d+(,\d+){2,}$/ };
/** In 1.250, the separator can be a decimal one or not. */
const AMBIGUOUS = /^-?[1-9]\d{0,2}[.,]\d{3}$/;

type Separator = keyof typeof NUMBERS;

interface Column {
  readonly separator: Separator;
  /** Codes, ids and versions stay text: "007", 1.10 after 1.9, or more digits than a number can hold. */
  readonly holdsCodes: boolean;
}

/** Takes the rows below the header, and what separates their cells in the file. */
export function typeCells(rows: readonly Row[], delimiter?: string): unknown[][] {
  const texts: string[][] = [];
  for (const row of rows) {
    row.forEach((cell, index) => {
      texts[index] ??= [];
      if (typeof cell === 'string') texts[index].push(cell);
    });
  }
  const leads = texts.map(leadOfCommas);
  // Unless most numbers of a comma-separated file have a decimal comma, its "1,3" is a list.
  const isEnglish = delimiter === ',' && leads.reduce((sum, lead) => sum + lead, 0) <= 0;
  const hasCommas = !isEnglish && leads.some(lead => lead > 0);
  const columns = texts.map((cells, index): Column => {
    const separator = hasCommas && (leads[index] ?? 0) >= 0 ? ',' : '.';
    return { separator, holdsCodes: holdsCodes(cells, separator) };
  });
  return rows.map(row =>
    row.map((cell, index) => (typeof cell === 'string' ? typeCell(cell, columns[index] as Column) : cell)),
  );
}

function typeCell(text: string, { separator, holdsCodes }: Column): unknown {
  if (text === '') return null;
  if (/^(true|false)$/i.test(text)) return text.toLowerCase() === 'true';
  if (holdsCodes) return text;
  const [, whole, decimals] = NUMBERS[separator].exec(text) ?? [];
  if (whole !== undefined) return Number(plainNumber(whole, decimals));
  // Such as 1e-7.
  const number = Number(text);
  return Number.isFinite(number) && String(number) === text ? number : text;
}

/** How many more of a column's numbers have a decimal comma than a decimal point. */
function leadOfCommas(cells: readonly string[]): number {
  let commas = 0;
  for (const cell of cells) {
    if (!/[.,]/.test(cell) || AMBIGUOUS.test(cell)) continue;
    if (NUMBERS[','].test(cell)) commas++;
    else if (NUMBERS['.'].test(cell)) commas--;
  }
  return commas;
}

function holdsCodes(cells: readonly string[], separator: Separator): boolean {
  const lengths = new Set<number>();
  let hasTrailingZero = false;
  let hasList = false;
  for (const cell of cells) {
    const [, whole, decimals = ''] = NUMBERS[separator].exec(cell) ?? [];
    hasList ||= whole === undefined && LISTS[separator].test(cell);
    if (whole === undefined) continue;
    if (/^-?0\d/.test(whole) || !isExact(plainNumber(whole, decimals))) return true;
    if (decimals !== '') lengths.add(decimals.length);
    // Some programs write 3.0 for 3.
    hasTrailingZero ||= decimals !== '0' && decimals.endsWith('0');
  }
  return (hasList && lengths.size > 0) || (separator === '.' && hasTrailingZero && lengths.size > 1);
}

function plainNumber(whole: string, decimals = ''): string {
  const significant = decimals.replace(/(?<!0)0+$/, '');
  return whole.replace(/[^\d-]/g, '') + (significant && `.${significant}`);
}

/** Every number of up to 15 digits is exact, and some longer ones are. */
const isExact = (number: string): boolean =>
  number.replace(/^[-0.]+|\./g, '').length <= 15 || String(Number(number)) === number;
