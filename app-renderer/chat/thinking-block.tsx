import { memo, type ReactNode, useEffect, useEffectEvent, useRef, useState } from 'react';
import { useTranslations } from 'use-intl';
import { type BlockVariant, THINKING_BLOCK_TONES } from './block-tones.ts';
import { advanceTyped, splitThinkingTail, THINKING_TICK_MS } from './thinking-tail.ts';

export interface ThinkingBlockProps {
  readonly text: string;
  readonly streaming: boolean;
  /** Present on blocks replayed from a stored transcript. Otherwise the time measured while streaming is shown. */
  readonly durationMs?: number | undefined;
  readonly variant?: BlockVariant;
  /** Show the whole text instead of one line. */
  readonly showFull?: boolean;
}

/** An agent's reasoning: a typewriter line with a timer while it streams, then a one-line summary. */
export const ThinkingBlock = memo(function ThinkingBlock(props: ThinkingBlockProps): ReactNode {
  const { text, streaming, durationMs, variant = 'app', showFull = false } = props;
  const t = useTranslations('thinking');
  const tone = THINKING_BLOCK_TONES[variant];
  const { typed, elapsedMs } = useTypewriter(text.length, streaming);
  const shownMs = streaming ? elapsedMs : (durationMs ?? elapsedMs);
  const seconds = Math.max(0, Math.round(shownMs / 1000));
  const time = t('elapsed', { m: Math.floor(seconds / 60), s: seconds % 60 });

  return (
    <div
      aria-busy={streaming}
      className={`max-w-full rounded-lg border px-2.5 py-1.5 text-xs ${tone.box} ${streaming || showFull ? 'w-full' : 'w-fit'}`}
    >
      <div className="flex items-center gap-1.5 overflow-hidden whitespace-nowrap">
        <span aria-hidden="true">💭</span>
        <span>{streaming ? t('live') : t('done')}</span>
        {(streaming || shownMs > 0) && (
          <span className={`tabular-nums ${tone.meta}`}>{streaming ? time : `· ${t('elapsedLabel')} ${time}`}</span>
        )}
        {streaming && !showFull && <TypewriterLine text={text} typed={typed} variant={variant} />}
      </div>
      {showFull && (
        <div className={`mt-1 max-h-72 overflow-y-auto whitespace-pre-wrap break-words italic ${tone.bright}`}>
          {text}
        </div>
      )}
    </div>
  );
});

function TypewriterLine({ text, typed, variant }: { text: string; typed: number; variant: BlockVariant }): ReactNode {
  const { line, ghost } = splitThinkingTail(text, typed);
  const tone = THINKING_BLOCK_TONES[variant];
  return (
    // Hidden from screen readers: it changes twenty times a second.
    <span aria-hidden="true" className="flex min-w-0 flex-1 items-center overflow-hidden whitespace-pre italic">
      {/* Right-aligned, so in a narrow column the start of the line is clipped and the cursor stays visible. */}
      <span className={`flex min-w-0 justify-end overflow-hidden ${tone.bright}`}>
        <span>{line}</span>
      </span>
      <span className={`h-[1em] w-[2px] shrink-0 motion-safe:animate-pulse ${tone.cursor}`} />
      <span className={`w-0 flex-1 overflow-hidden ${tone.ghost}`}>{ghost}</span>
    </span>
  );
}

/** Both values persist when streaming pauses: typing resumes where it stopped, timed from the first start. */
function useTypewriter(length: number, streaming: boolean): { typed: number; elapsedMs: number } {
  const [progress, setProgress] = useState({ typed: 0, elapsedMs: 0 });
  const startedAt = useRef<number>(undefined);
  const tick = useEffectEvent((elapsedMs: number) =>
    setProgress(({ typed }) => ({ typed: advanceTyped(typed, length), elapsedMs })),
  );
  useEffect(() => {
    if (!streaming) return;
    const start = startedAt.current ?? Date.now();
    startedAt.current = start;
    const timer = setInterval(() => tick(Date.now() - start), THINKING_TICK_MS);
    return () => clearInterval(timer);
  }, [streaming]);
  return progress;
}
