import { z } from 'zod';
import { parseJson } from '#base/records.ts';

const EFFORT_LEVELS = ['low', 'medium', 'high', 'xhigh'] as const;
export type Effort = (typeof EFFORT_LEVELS)[number];

/** The effort name that a provider accepts in place of each of our levels. */
export type EffortMapping = Readonly<Partial<Record<Effort, string>>>;

const effortName = z.string().max(40).optional();
const effortMapSchema = z.object({ low: effortName, medium: effortName, high: effortName, xhigh: effortName });

/** Returns null for a stored mapping that is invalid or maps nothing. */
export function parseEffortMap(text: string | null): EffortMapping | null {
  const { data } = effortMapSchema.safeParse(parseJson(text));
  const entries = EFFORT_LEVELS.map(level => [level, data?.[level]?.trim()]).filter(([, name]) => name);
  return entries.length > 0 ? Object.fromEntries(entries) : null;
}
