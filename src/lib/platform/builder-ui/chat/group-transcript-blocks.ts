import type { ToolBlock, TranscriptBlock } from '#platform/agent/transcript-blocks.ts';
import type { DesignProposals } from '#platform/dsl/document/design-proposals.ts';
import { designProposalsOfBlock } from '../proposals/proposal-blocks.ts';
import type { ToolStep } from './progress/step-phrases.ts';

/** One rendered section of an assistant message. `index` is the position of its first block. */
export type TranscriptBlockGroup = { readonly index: number } & (
  | { readonly kind: 'designs'; readonly proposals: DesignProposals }
  | { readonly kind: 'tools'; readonly steps: ToolStep[] }
  | { readonly kind: 'block'; readonly block: Exclude<TranscriptBlock, ToolBlock> }
);

/** Merges consecutive tool calls into one group. A call that proposes designs stands alone and splits such a run. */
export function groupTranscriptBlocks(blocks: readonly TranscriptBlock[], messageId: string): TranscriptBlockGroup[] {
  const groups: TranscriptBlockGroup[] = [];
  for (const [index, block] of blocks.entries()) {
    const proposals = designProposalsOfBlock(block);
    if (proposals) groups.push({ kind: 'designs', index, proposals });
    else if (block.kind !== 'tool') groups.push({ kind: 'block', index, block });
    else {
      const step = { ...block, seed: `${messageId}:${index}` };
      const last = groups.at(-1);
      if (last?.kind === 'tools') last.steps.push(step);
      else groups.push({ kind: 'tools', index, steps: [step] });
    }
  }
  return groups;
}
