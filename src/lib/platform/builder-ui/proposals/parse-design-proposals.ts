// Reads the input of a `propose_designs` call. Models often send nested JSON and numbers as strings, and web-only
// fields on desktop options; both are repaired before validation.
import { isPlainRecord, parseJson } from '#base/records.ts';
import { getArchetype } from '#platform/dsl/design/archetypes.ts';
import { stripOptionLabelPrefix } from '#platform/dsl/design/design-languages.ts';
import {
  getRarezazArchetype,
  normalizeRarezazDesignOptions,
  type RarezazArchetype,
} from '#platform/dsl/design/rarezaz-archetypes.ts';
import {
  DESIGN_FEEDBACK_MAX,
  type DesignProposals,
  DesignProposalsSchema,
} from '#platform/dsl/document/design-proposals.ts';

/** Undefined if the input isn't a valid set of proposals. Never throws. */
export function parseDesignProposals(rawInput: unknown): DesignProposals | undefined {
  const input = parseJsonLoose(rawInput);
  if (!isPlainRecord(input)) return undefined;
  const archetypeId = typeof input.archetype === 'string' ? input.archetype : undefined;
  const desktop = getRarezazArchetype(archetypeId);
  // An archetype from a newer service is dropped, so that the options still show with the default templates.
  const archetype = (desktop ?? getArchetype(archetypeId))?.id;
  const { data } = DesignProposalsSchema.safeParse({
    ...(archetype && { archetype }),
    preview: parseJsonLoose(input.preview),
    options: repairOptions(parseJsonLoose(input.options), desktop),
    recommended: input.recommended,
  });
  if (!data) return undefined;
  const userFeedback =
    typeof input.userFeedback === 'string' && input.userFeedback.trim().slice(0, DESIGN_FEEDBACK_MAX);
  return {
    ...data,
    options: data.options.map(option => ({ ...option, name: stripOptionLabelPrefix(option.name, option.id) })),
    ...(userFeedback && { userFeedback }),
  };
}

/** Parses a string that holds a JSON object or array. Anything else is returned unchanged. */
function parseJsonLoose(value: unknown): unknown {
  return typeof value === 'string' && /^\s*[{[]/.test(value) ? (parseJson(value.trim()) ?? value) : value;
}

function repairOptions(options: unknown, desktop: RarezazArchetype | undefined): unknown {
  if (!Array.isArray(options) || !options.every(isPlainRecord)) return options;
  if (!desktop) return options.map(repairWebOption);
  // The normaliser formats each id into a note, which throws for some JSON objects. Such an id is invalid anyway.
  if (options.some(({ id }) => typeof id !== 'string')) return options;
  return normalizeRarezazDesignOptions(desktop, options).options.map(option =>
    typeof option.accent === 'string' && option.accent !== 'system'
      ? { ...option, accent: Number(option.accent) }
      : option,
  );
}

function repairWebOption({ main, ...option }: Record<string, unknown>): Record<string, unknown> {
  const list = parseJsonLoose(main);
  const roots = Array.isArray(list) ? list.map(parseJsonLoose) : [];
  const palette = parseJsonLoose(option.palette);
  return {
    ...option,
    // Without `main` the preview falls back to a template, so an unreadable one doesn't cost the whole set.
    ...(roots.length > 0 && roots.every(isPlainRecord) && { main: roots }),
    ...(isPlainRecord(palette) && {
      palette: typeof palette.hue === 'string' ? { ...palette, hue: Number(palette.hue) } : palette,
    }),
  };
}
