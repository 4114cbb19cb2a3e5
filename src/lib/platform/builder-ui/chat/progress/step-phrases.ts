// Turns a run of tool calls into readable progress steps, grouped by phase.
import { fnv1a32 } from '#base/fnv1a32.ts';
import { ownField } from '#base/records.ts';
import type { ToolBlock } from '#platform/agent/transcript-blocks.ts';
import { stripToolName } from '#platform/agent/transcript-replay.ts';
import { describeToolCall, type ToolDescription, type ToolParams, type ToolPhase } from './tool-labels.ts';

export interface ToolStep extends Omit<ToolBlock, 'kind'> {
  /** Selects the phrase variant, so that a step keeps its wording across renders and reloads. */
  readonly seed: string;
}

export interface PhaseGroup {
  readonly phase: ToolPhase;
  readonly rows: { readonly step: ToolStep; readonly phrase: string }[];
}

/** The `builder.progress` messages. They are read raw: phrases are lists of variants, which ICU doesn't support. */
export interface ProgressMessages {
  readonly tools: Readonly<Record<string, string | readonly string[]>>;
  readonly componentTypes: Readonly<Record<string, string>>;
  readonly patternLabels: Readonly<Record<string, string>>;
}

/** Consecutive steps of the same phase form one group. */
export function groupStepsByPhase(steps: readonly ToolStep[], messages: ProgressMessages): PhaseGroup[] {
  const groups: PhaseGroup[] = [];
  for (const step of steps) {
    const description = describeToolCall(step.name, step.input);
    const row = { step, phrase: phraseOf(step, description, messages) };
    const last = groups.at(-1);
    if (last?.phase === description.phase) last.rows.push(row);
    else groups.push({ phase: description.phase, rows: [row] });
  }
  return groups;
}

function phraseOf({ name, seed }: ToolStep, description: ToolDescription, messages: ProgressMessages): string {
  const params = shownParams(description, messages);
  const variants = [ownField(messages.tools, description.key) ?? []].flat();
  const complete = variants.filter(variant => templatePlaceholders(variant).every(name => ownField(params, name)));
  const candidates = complete.length > 0 ? complete : variants;
  const variant = candidates[pickVariantIndex(seed, candidates.length)];
  return variant === undefined ? stripToolName(name) : fillTemplate(variant, params);
}

/** Replaces component types and pattern ids with their everyday names. */
function shownParams({ key, params }: ToolDescription, messages: ProgressMessages): ToolParams {
  const lookUp = (names: Readonly<Record<string, string>>, id = '') => ownField(names, id) ?? id;
  if (key === 'add_component') return { type: lookUp(messages.componentTypes, params.type) };
  if (key === 'describe_component') return { name: lookUp(messages.componentTypes, params.name) };
  if (key === 'describe_pattern') return { label: lookUp(messages.patternLabels, params.id) };
  return params;
}

const pickVariantIndex = (seed: string, count: number): number => (count < 2 ? 0 : fnv1a32(seed) % count);

const PLACEHOLDER = /\{(\w+)\}/g;

const templatePlaceholders = (template: string): string[] =>
  Array.from(template.matchAll(PLACEHOLDER), ([, name = '']) => name);

const fillTemplate = (template: string, params: ToolParams): string =>
  template.replace(PLACEHOLDER, (_, name: string) => ownField(params, name) ?? '');
