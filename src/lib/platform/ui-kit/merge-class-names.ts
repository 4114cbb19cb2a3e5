const measure = String.raw`(?:\d[\d.]*|\[[\d.]+\D*\])`;

/** What utility classes set: the name beside the first pattern that fits, or the part that the pattern captures. */
const UTILITIES: readonly (readonly [pattern: RegExp, sets?: string])[] = [
  [/^(?:block|inline|inline-block|flex|inline-flex|grid|inline-grid|contents|hidden)$/, 'display'],
  [/^(?:static|fixed|absolute|relative|sticky)$/, 'position'],
  [/^text-(?:left|center|right|start|end)$/, 'text alignment'],
  [new RegExp(`^text-(?:xs|sm|base|lg|\\d?xl|${measure})$`), 'text size'],
  [/^font-(?:thin|light|normal|medium|semibold|bold|extrabold|black)$/, 'font weight'],
  [/^flex-(?:row|col)(?:-reverse)?$/, 'flex direction'],
  [/^flex-(?:wrap|nowrap)$/, 'flex wrapping'],
  [new RegExp(`^(border(?:-[xytrbl])?)(?:-${measure})?$`)],
  [/^border-(?:solid|dashed|dotted|none)$/, 'border style'],
  [/^border-(?![xytrbl]-)/, 'border color'],
  [/^-?([pm][xytrbl]?|inset(?:-[xy])?|top|right|bottom|left|(?:min-|max-)?[hw]|size|gap(?:-[xy])?|z)-/],
  [/^(bg|text|font|shadow|opacity|leading|tracking|cursor|whitespace|items|justify|self|flex|overflow|outline)-/],
  [/^(rounded|shrink|grow|transition)(?:-|$)/],
];

/** Wider ones that set all that the narrower ones set. */
const COVERED: Readonly<Record<string, readonly string[]>> = {
  p: ['px', 'py', 'pt', 'pr', 'pb', 'pl'],
  px: ['pr', 'pl'],
  py: ['pt', 'pb'],
  m: ['mx', 'my', 'mt', 'mr', 'mb', 'ml'],
  mx: ['mr', 'ml'],
  my: ['mt', 'mb'],
  size: ['h', 'w'],
  gap: ['gap-x', 'gap-y'],
};

/** Conditions can stand inline: `isActive && 'font-bold'`. */
export type ClassText = string | false | null | undefined;

/** Joins class texts without the empty ones. Of utility classes that set the same, the last one stays. */
export function mergeClassNames(...texts: readonly ClassText[]): string {
  const kept = new Map<string, string>();
  for (const name of texts.filter(Boolean).join(' ').split(/\s+/)) {
    // What stands before the last colon, such as "hover:", says when the class counts.
    const [, condition = '', utility = name] = /^((?:[^[\]]|\[[^\]]*\])*:)?(.*)$/.exec(name) ?? [];
    const sets = whatIsSetBy(utility);
    for (const narrower of COVERED[sets] ?? []) kept.delete(condition + narrower);
    // Anew at the end: the order tells which of two came last.
    kept.delete(condition + sets);
    kept.set(condition + sets, name);
  }
  return [...kept.values()].join(' ').trim();
}

function whatIsSetBy(utility: string): string {
  for (const [pattern, sets] of UTILITIES) {
    const match = pattern.exec(utility);
    if (match) return sets ?? match[1] ?? utility;
  }
  return utility;
}
