/*
 * Turns a tool call into the short label of its chip and the longer text of its title. The label
 * goes through `summarizeToolInput`, which prefers a main argument and otherwise lists up to two
 * fields.
 */
import { ownField } from '#base/records.ts';
import { stripToolName } from '#platform/agent/transcript-replay.ts';
import { cutWithEllipsis } from '../values/cut-with-ellipsis.ts';

const SUMMARY_LENGTH = 60;
const VALUE_LENGTH = 24;

/** The argument that says most about a call of a built-in tool. */
const MAIN_PARAMETERS: Readonly<Record<string, string>> = {
  Bash: 'command',
  Skill: 'name',
  Read: 'file_path',
  Write: 'file_path',
  Edit: 'file_path',
  Grep: 'pattern',
  Glob: 'pattern',
};

/**
 * An empty summary adds no brackets: `stop` with null stays `stop`.
 */
export function toolChipLabel(name: string, input: unknown): string {
  const summary = summarizeToolInput(name, input);
  return stripToolName(name) + (summary && `(${summary})`);
}

/** Tool inputs arrive as JSON, so they can always be serialized. */
export const toolChipTitle = (name: string, input: unknown): string =>
  input === undefined ? name : `${name}\n${JSON.stringify(input)}`;

export function summarizeToolInput(name: string, input: unknown): string {
  // Only null and undefined become empty text here, so an input of 0 still shows as `0`.
  if (!isObject(input)) return cutWithEllipsis(`${input ?? ''}`, SUMMARY_LENGTH);
  // Some inputs wrap the arguments in an `input` object.
  const args = isObject(input.input) ? input.input : input;
  const mainParameter = ownField(MAIN_PARAMETERS, stripToolName(name));
  const main = mainParameter === undefined ? undefined : ownField(args, mainParameter);
  // A main argument that isn't a string falls through to the list, as in `pattern=1`.
  if (typeof main === 'string') return cutWithEllipsis(main, SUMMARY_LENGTH);
  const described = Object.entries(args)
    .filter(([, value]) => value !== undefined && value !== null)
    .slice(0, 2)
    .map(([key, value]) => `${key}=${describe(value)}`);
  return cutWithEllipsis(described.join(', '), SUMMARY_LENGTH);
}

function describe(value: unknown): string {
  // Must come before the object check, which arrays pass too.
  if (Array.isArray(value)) return `[${value.length}]`;
  return isObject(value) ? '{…}' : cutWithEllipsis(`${value}`, VALUE_LENGTH);
}

const isObject = (value: unknown): value is Record<string, unknown> => typeof value === 'object' && value !== null;
