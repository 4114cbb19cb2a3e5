// Arithmetic on the token counts of Builder turns and sessions.
import { z } from 'zod';
import type { TokenStats } from './builder.ts';

const count = z.number().optional().catch(undefined);

/** Token counts of one turn, as the service reports them. */
export const UsageSchema = z.object({
  input_tokens: count,
  output_tokens: count,
  cache_read_input_tokens: count,
  cache_creation_input_tokens: count,
});
export type Usage = z.infer<typeof UsageSchema>;

export const usageToStats = (usage: Usage): TokenStats => ({
  input: usage.input_tokens ?? 0,
  output: usage.output_tokens ?? 0,
  cacheRead: usage.cache_read_input_tokens ?? 0,
  cacheCreate: usage.cache_creation_input_tokens ?? 0,
  turns: 1,
});

const combine = (count: (field: keyof TokenStats) => number): TokenStats => ({
  input: count('input'),
  output: count('output'),
  cacheRead: count('cacheRead'),
  cacheCreate: count('cacheCreate'),
  turns: count('turns'),
});

export const addTokenStats = (a: TokenStats, b: TokenStats): TokenStats => combine(field => a[field] + b[field]);

/** What one turn added to the session's totals. */
export const usageBetween = (before: TokenStats, after: TokenStats): TokenStats =>
  combine(field => (field === 'turns' ? 1 : Math.max(0, after[field] - before[field])));

const promptTokens = ({ input, cacheRead, cacheCreate }: TokenStats): number => input + cacheRead + cacheCreate;

export const tokenTotal = (stats: TokenStats): number => promptTokens(stats) + stats.output;

/** The percentage of prompt tokens read from the cache; undefined without prompt tokens. */
export function cacheHitRate(stats: TokenStats): number | undefined {
  const prompt = promptTokens(stats);
  return prompt > 0 ? Math.round((stats.cacheRead / prompt) * 100) : undefined;
}
