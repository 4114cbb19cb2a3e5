import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { readList } from '#app-renderer/values/data-source.ts';
import { pickField } from '#app-renderer/values/fields.ts';
import { asItem } from '#app-renderer/values/list-items.ts';
import { foldCase } from '#base/fold-case.ts';
import type { EvalContext } from '#platform/dsl/expression/context.ts';
import { toDisplayText } from '#platform/dsl/expression/values.ts';
import type { ActionList } from '#platform/dsl/primitives/actions.ts';

export interface PaletteEntry {
  readonly key: string;
  readonly label: string;
  readonly hint?: string | undefined;
  readonly shortcut?: string | undefined;
  readonly actions: ActionList;
  /** The context in which the actions run. */
  readonly ctx: EvalContext;
}

type PaletteSource = Pick<ComponentRendererProps<'CommandPalette'>, 'node' | 'evalCtx' | 'interpolate'>;

/** The commands, then the labelled rows of each source. */
export function paletteEntries({ node, evalCtx, interpolate }: PaletteSource): readonly PaletteEntry[] {
  const { commands = [], sources = [] } = node;
  const rows = sources.flatMap(({ source, labelField, hintField, actions }, sourceIndex) =>
    readList(source, evalCtx).flatMap((element, index): PaletteEntry | [] => {
      const row = asItem(element);
      const label = pickField(row, labelField, ['name', 'title', 'label']);
      if (label === undefined || label === null) return [];
      const hint = toDisplayText(pickField(row, hintField, []));
      const key = `s${sourceIndex}:${index}`;
      return { key, label: toDisplayText(label), hint, actions, ctx: { ...evalCtx, this: row } };
    }),
  );
  return [
    ...commands.map((command, index) => ({
      ...command,
      key: `c${index}`,
      label: interpolate(command.label),
      ctx: evalCtx,
    })),
    ...rows,
  ];
}

const MAX_RESULTS = 50;

/** The best matches first. A match in the hint counts half. */
export function searchEntries<Entry extends Pick<PaletteEntry, 'label' | 'hint'>>(
  entries: readonly Entry[],
  query: string,
): readonly Entry[] {
  if (query === '') return entries.slice(0, MAX_RESULTS);
  const scoreOf = (text = '') => fuzzyScore(foldCase(text), query);
  return entries
    .map(entry => ({ entry, score: scoreOf(entry.label) + scoreOf(entry.hint) / 2 }))
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score)
    .slice(0, MAX_RESULTS)
    .map(({ entry }) => entry);
}

/** 3 for a prefix, 2.5 for a word start, 2 for any substring, 1 for a subsequence, else 0. Expects lower case. */
function fuzzyScore(text: string, query: string): number {
  const at = text.indexOf(query);
  if (at === 0) return 3;
  if (at > 0) return /\s/.test(text.charAt(at - 1)) ? 2.5 : 2;
  let from = 0;
  for (const character of query) {
    const found = text.indexOf(character, from);
    if (found < 0) return 0;
    from = found + character.length;
  }
  return 1;
}
