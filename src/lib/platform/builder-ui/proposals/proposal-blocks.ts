// Finds design proposals in a transcript, and tells an older round from the newest.
import { isPlainRecord } from '#base/records.ts';
import type { TranscriptBlock } from '#platform/agent/transcript-blocks.ts';
import { stripToolName } from '#platform/agent/transcript-replay.ts';
import type { DesignProposals } from '#platform/dsl/document/design-proposals.ts';
import { parseDesignProposals } from './parse-design-proposals.ts';

/** Cached because the chat asks on every frame of a turn, and new proposal objects would re-render every thumbnail. */
const parsed = new WeakMap<object, DesignProposals | undefined>();

/** The proposals of a successful `propose_designs` call. */
export function designProposalsOfBlock(block: TranscriptBlock): DesignProposals | undefined {
  if (block.kind !== 'tool' || block.isError || stripToolName(block.name) !== 'propose_designs') return undefined;
  // The input object outlives the block, which is replaced when the call's result arrives.
  const key = isPlainRecord(block.input) ? block.input : block;
  if (!parsed.has(key)) parsed.set(key, parseDesignProposals(block.input));
  return parsed.get(key);
}

/** Equal for two rounds that offer the same options. */
export const proposalKey = ({ options }: DesignProposals): string =>
  options
    .map(({ id, name, design, arrangement, nav, main = [], palette, accent }) => {
      const colors = [palette?.hue, palette?.mood, palette?.appearance ?? 'light', accent];
      return [id, name, design, arrangement, nav, main.length, ...colors].join(':');
    })
    .join('|');

interface Message {
  readonly id: string;
  readonly blocks?: readonly TranscriptBlock[];
}

export function latestProposalKey(messages: readonly Message[]): string | undefined {
  const block = messages
    .findLast(({ blocks }) => blocks?.some(designProposalsOfBlock))
    ?.blocks?.findLast(designProposalsOfBlock);
  const proposals = block && designProposalsOfBlock(block);
  return proposals && proposalKey(proposals);
}
