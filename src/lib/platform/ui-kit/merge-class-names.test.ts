/*
 * Pins down which classes survive a merge, including the app's own colour names and class names
 * that Tailwind doesn't know, which must pass through unchanged.
 */
import { expect, test } from 'vitest';
import { type ClassText, mergeClassNames } from './merge-class-names.ts';

/**
 * Conflicts depend on order and scope: a later `p-4` drops the earlier `pl-1`, `px-2` and `pt-3`,
 * but `pr-5` after it stays. Classes with different modifiers, such as `hover:`, don't conflict.
 */
const cases: [texts: ClassText[], merged: string][] = [
  [['a', false, undefined, null, '', 'b c'], 'a b c'],
  [['h-7 px-3 text-sm', 'h-8 text-[11.5px]'], 'px-3 h-8 text-[11.5px]'],
  [['text-sm text-left text-shell-fg', 'text-shell-muted'], 'text-sm text-left text-shell-muted'],
  [
    ['border border-shell-border border-dashed', 'border-2 border-shell-warn/40'],
    'border-dashed border-2 border-shell-warn/40',
  ],
  [['border-b', 'border-t-2 border-red'], 'border-b border-t-2 border-red'],
  [['pl-1 px-2 pt-3', 'p-4 pr-5'], 'p-4 pr-5'],
  [['h-4 w-full', 'size-5'], 'size-5'],
  [['hover:bg-a bg-b', 'hover:bg-c'], 'bg-b hover:bg-c'],
  [['[&_a:hover]:bg-a', 'bg-[url(https://x.test)] [&_a:hover]:bg-b'], 'bg-[url(https://x.test)] [&_a:hover]:bg-b'],
  [['kivo-card kivo-card--muted host-chrome host-titlebar'], 'kivo-card kivo-card--muted host-chrome host-titlebar'],
  [['flex flex-col flex-1', 'hidden flex-row'], 'flex-1 hidden flex-row'],
  [[], ''],
];

test.each(cases)('%j gives "%s"', (texts, merged) => {
  expect(mergeClassNames(...texts)).toBe(merged);
});
