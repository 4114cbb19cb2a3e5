// Derives plausible details from the few texts of a proposal's sample content.
import type { DesignPreviewContent } from '#platform/dsl/document/design-proposals.ts';

export type Content = DesignPreviewContent;
export type Item = Content['items'][number];

export const TIME_SLOTS = ['09:00', '10:00', '11:00', '14:00', '15:00', '16:00'];
const AVATAR_FALLBACK_LETTERS = ['L', 'M', 'A', 'Z', 'K', 'Y'];

export const cycle = <T>(values: readonly T[], index: number): T => values[index % values.length] as T;

export const table = <T>(rows: number, columns: number, cell: (row: number, column: number) => T): T[][] =>
  Array.from({ length: rows }, (_, row) => Array.from({ length: columns }, (_, column) => cell(row, column)));

export const joinParts = (separator: string, ...parts: (string | undefined)[]): string =>
  parts.filter(Boolean).join(separator);

export const firstItem = (content: Content): Item => content.items[0] ?? { title: content.title };

export const listLabel = (content: Content): string => content.listTitle || content.title;

export const itemLine = ({ title, detail }: Item): string => joinParts(' — ', title, detail);

export const firstCharacter = (text: string): string => [...text][0] ?? '';

export function hslToHex(hue: number, saturation: number, lightness: number): string {
  const level = lightness / 100;
  const amplitude = (saturation / 100) * Math.min(level, 1 - level);
  const channels = [0, 8, 4].map(offset => {
    const k = (offset + hue / 30) % 12;
    const value = level - amplitude * Math.max(-1, Math.min(k - 3, 9 - k, 1));
    return Math.round(value * 255)
      .toString(16)
      .padStart(2, '0');
  });
  return `#${channels.join('')}`;
}

/** Monday first, in the script of the content: an app's language need not be the interface's. */
export function weekdayLabels({ title, subtitle, items }: Content): string[] {
  const sample = joinParts(' ', title, subtitle, ...items.map(item => item.title));
  if (/[\u3040-\u30ff]/.test(sample)) return ['月', '火', '水', '木', '金', '土', '日'];
  if (/[\u3400-\u9fff]/.test(sample)) return ['周一', '周二', '周三', '周四', '周五', '周六', '周日'];
  return ['Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat', 'Sun'];
}

/** CJK characters count as two columns. */
export function truncateByWidth(text: string, width: number): string {
  let kept = '';
  let used = 0;
  for (const character of text) {
    used += (character.codePointAt(0) ?? 0) > 0x2e80 ? 2 : 1;
    if (used > width) return `${kept}…`;
    kept += character;
  }
  return text;
}

/** "9:30 · Standup" gives the time "09:30" and the rest "Standup". */
export function splitLeadingTime(text: string | undefined): { time?: string; rest: string | undefined } {
  const match = /^\s*(\d{1,2}:\d{2})\s*[·•,，|-]?\s*/.exec(text ?? '');
  if (!match?.[1]) return { rest: text };
  return { time: match[1].padStart(5, '0'), rest: match.input.slice(match[0].length) || undefined };
}

/** The initial of a text that starts with what looks like a name, else a letter chosen by `index`. */
export function avatarInitial(text: string | undefined, index: number): string {
  const name = text?.split(/[·•|,，+]/)[0]?.trim() ?? '';
  const isName = name !== '' && [...name].length <= 8 && !/\d/.test(name);
  return isName ? firstCharacter(name) : cycle(AVATAR_FALLBACK_LETTERS, index);
}

export function priceOf(text: string | undefined): string | undefined {
  if (!text) return undefined;
  return /[¥$€£₩] ?\d[\d.,]*|\d[\d.,]* ?[元円€]/.exec(text)?.[0] ?? truncateByWidth(text, 10);
}

export const distinctTags = ({ items }: Content): string[] => [...new Set(items.flatMap(item => item.tag || []))];

export const tagIndex = (content: Content, { tag }: Item): number => (tag ? distinctTags(content).indexOf(tag) : 0);

export interface ItemGroup {
  readonly title: string;
  readonly items: readonly Item[];
}

/** By tag where there are several, else in halves. Never an empty group, since content has at least two items. */
export function itemGroups(content: Content): ItemGroup[] {
  const { items, listTitle = '' } = content;
  const tags = distinctTags(content);
  if (tags.length >= 2)
    return tags.slice(0, 4).map(tag => ({ title: tag, items: items.filter(item => item.tag === tag) }));
  const half = Math.ceil(items.length / 2);
  return [
    { title: listTitle, items: items.slice(0, half) },
    { title: '', items: items.slice(half) },
  ];
}

/** The session state that every preview has. */
export const sampleState = ({ items }: Content) => ({
  // An empty cover makes cards render their generated one.
  items: items.map(({ title, detail = '', tag = '' }) => ({ title, detail, tag, cover: '' })),
  trend: Array.from({ length: 12 }, (_, i) => ({
    x: String(i + 1),
    y: 40 + Math.round(18 * Math.sin(i / 1.7) + 4 * i),
  })),
});
