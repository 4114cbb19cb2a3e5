// Says in plain words what is wrong with a value, for people who write documents and operation calls.
import type { z } from 'zod';
import { nearest } from '#base/nearest.ts';
import { ownField } from '#base/records.ts';

type Issue = z.core.$ZodIssue;

/** Describes what a schema found in `root`. The text is meant to follow the issue's path and a colon. */
export function describeIssue(issue: Issue, root: unknown): string {
  if (!ZOD_TEXT.test(issue.message)) return issue.message;
  const value = valueAt(root, issue.path);
  switch (issue.code) {
    case 'invalid_type':
      return mustBe([kindOf(issue.expected)], value);
    case 'invalid_value':
      return mustBeOneOf(issue.values, value);
    case 'invalid_union':
      return 'options' in issue ? mustBeOneOf(issue.options as unknown[], value) : describeOptions(issue.errors, value);
    case 'invalid_key':
      return issue.issues[0]?.message ?? issue.message;
    case 'too_small':
      return outOfBounds(issue.origin, issue.inclusive ? 'at least' : 'more than', issue.minimum);
    case 'too_big':
      return outOfBounds(issue.origin, issue.inclusive ? 'at most' : 'less than', issue.maximum);
    default:
      return issue.message;
  }
}

/** Any other text is the schema's own. */
const ZOD_TEXT = /^(Invalid|Too small|Too big)/;

const valueAt = (root: unknown, path: readonly PropertyKey[]): unknown =>
  path.reduce<unknown>(
    (at, key) => (typeof at === 'object' && at !== null ? ownField(at, String(key)) : undefined),
    root,
  );

const KINDS: Readonly<Record<string, string>> = {
  string: 'a text',
  number: 'a number',
  int: 'a whole number',
  boolean: 'true or false',
  array: 'a list',
  object: 'an object',
  record: 'an object',
};

const kindOf = (type: string): string => ownField(KINDS, type) ?? type;

const inWords = (choices: readonly string[]): string =>
  [choices.slice(0, -1).join(', '), ...choices.slice(-1)].filter(Boolean).join(' or ');

function mustBe(choices: readonly string[], value: unknown): string {
  const rule = `must be ${inWords([...new Set(choices)])}`;
  return value === undefined ? `missing; ${rule}` : `${rule}, not ${describeValue(value)}`;
}

function describeValue(value: unknown): string {
  if (typeof value === 'object' && value !== null) return kindOf(Array.isArray(value) ? 'array' : 'object');
  return JSON.stringify(typeof value === 'string' && value.length > 40 ? `${value.slice(0, 40)}…` : value);
}

/** Longer lists of choices belong into a reference. */
const MAX_CHOICES = 20;

function mustBeOneOf(options: readonly unknown[], value: unknown): string {
  const choices = options.filter(option => !isPlaceholder(option));
  const names = choices.filter(choice => typeof choice === 'string');
  const meant = typeof value === 'string' ? nearest(value, names) : undefined;
  if (meant !== undefined) return `${describeValue(value)} is unknown; did you mean "${meant}"?`;
  if (choices.length <= MAX_CHOICES) return mustBe(choices.map(describeValue), value);
  return value === undefined ? 'missing' : `${describeValue(value)} is unknown`;
}

/** Only the host writes these types, in place of what it doesn't know. */
const isPlaceholder = (option: unknown): boolean => typeof option === 'string' && option.startsWith('__');

function outOfBounds(origin: string, comparison: string, bound: unknown): string {
  const units: Readonly<Record<string, string>> = { string: ' characters', array: ' entries' };
  const unit = ownField(units, origin);
  return `must ${unit ? 'have' : 'be'} ${comparison} ${bound}${unit ?? ''}`;
}

/** None of a union's options fits the value. Those that are of its kind say best what is wrong. */
function describeOptions(options: readonly (readonly Issue[])[], value: unknown): string {
  const isOtherKind = ({ code, path }: Issue) =>
    (path.length === 0 && ['invalid_type', 'invalid_value', 'invalid_union'].includes(code)) ||
    (code === 'invalid_value' && valueAt(value, path) === undefined);
  const close = options.filter(issues => !issues.some(isOtherKind));
  if (close.length === 0) return mustBe(options.flat().flatMap(kindsOf), value);
  const describe = (issue: Issue) => [...issue.path, describeIssue(issue, value)].join(': ');
  return close.map(issues => issues.map(describe).join(', ')).join('; or ');
}

function kindsOf(issue: Issue): string[] {
  if (issue.path.length > 0) return [];
  if (issue.code === 'invalid_type') return [kindOf(issue.expected)];
  if (issue.code === 'invalid_value') return issue.values.map(describeValue);
  return issue.code === 'invalid_union' ? issue.errors.flat().flatMap(kindsOf) : [];
}
