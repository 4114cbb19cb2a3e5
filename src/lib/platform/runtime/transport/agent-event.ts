import { z } from 'zod';
import { isPlainRecord, ownField } from '#base/records.ts';
import { lenient } from '#base/tolerant-schema.ts';
import type { AgentStreamEvent } from './transport.ts';

const text = z.string();

/** The fields that readers rely on, by event type. */
const EVENTS: { readonly [Type in AgentStreamEvent['type']]?: z.ZodType } = {
  'assistant-text': z.looseObject({ text }),
  thinking: z.looseObject({ text }),
  'tool-use': z.looseObject({ name: text }),
  result: z.looseObject({ text: lenient(text) }),
  binding: z.looseObject({ updates: z.record(text, z.unknown()) }),
  'session-renamed': z.looseObject({ name: text }),
  progress: z.looseObject({ status: text.catch('') }),
  // Must not be dropped: it ends the turn.
  error: z.looseObject({ message: text.catch('stream error'), code: lenient(text) }),
};

/** Returns undefined for a malformed event. One of another type passes unchanged, for readers that know it. */
export function toAgentEvent(data: unknown): AgentStreamEvent | undefined {
  if (!isPlainRecord(data) || typeof data.type !== 'string') return undefined;
  const schema = ownField<z.ZodType>(EVENTS, data.type);
  return (schema ? schema.safeParse(data).data : data) as AgentStreamEvent | undefined;
}
