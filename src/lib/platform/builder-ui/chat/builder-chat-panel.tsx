import { type ReactNode, useEffect, useEffectEvent, useRef, useState } from 'react';
import { useTranslations } from 'use-intl';
import { ModelTierPicker } from '#platform/ui-kit/controls/model-tier-picker.tsx';
import { pickDefaultTier } from '#platform/ui-kit/model-tiers.ts';
import type { TokenStats } from '#rarezaz/shared/builder.ts';
import type { ModelTier, TierAccess } from '#rarezaz/shared/cloud.ts';
import { latestProposalKey } from '../proposals/proposal-blocks.ts';
import { BuilderMessage, CurrentDesignKeyContext, type LastMessageProps } from './builder-message.tsx';
import { ChatComposer } from './chat-composer.tsx';
import { takeUnsentPrompt, useKeptPrompt } from './composer-text.ts';
import { BusyLine } from './message-notices.tsx';
import { TokenUsageLine } from './token-usage-line.tsx';
import { type UseBuilderChatOptions, useBuilderChat } from './use-builder-chat.ts';
import { useStickToBottom } from './use-stick-to-bottom.ts';

export interface BuilderChatPanelProps extends Omit<UseBuilderChatOptions, 'modelTier' | 'unrecordedPrompt'> {
  readonly initialModelTier?: ModelTier | null | undefined;
  readonly tierAccess?: TierAccess['tiers'] | undefined;
  readonly creditBalanceMicro?: number | undefined;
  /** Debug mode: raw tool calls, full thinking and the detailed token line. */
  readonly showRaw?: boolean;
  /** Disables the composer and is shown above it. */
  readonly disabledReason?: string | undefined;
  /** Sent automatically as soon as the chat is idle and enabled. */
  readonly autoStartPrompt?: string | undefined;
  /** The owner must forget the prompt now, or a remounted panel would send it again. */
  readonly onAutoStarted?: () => void;
  /** Called with the session's totals at the start and after each change. */
  readonly onTokenStats?: (stats: TokenStats) => void;
  /** Called when the Builder begins or ends its work in this session, which may outlast a cancelled turn. */
  readonly onWorkingChange?: (isWorking: boolean) => void;
}

/** The Builder's chat for one session: transcript, composer and token usage. */
export function BuilderChatPanel(props: BuilderChatPanelProps): ReactNode {
  const { appId, tierAccess = [], creditBalanceMicro = 0, showRaw = false, disabledReason, autoStartPrompt } = props;
  const t = useTranslations('builder.chat');
  const [modelTier, setModelTier] = useModelTier(tierAccess, props.initialModelTier);
  const [unrecordedPrompt] = useState(() => (autoStartPrompt === undefined ? takeUnsentPrompt(props) : undefined));
  const [state, chat] = useBuilderChat({ ...props, modelTier, unrecordedPrompt });
  useKeptPrompt(props, chat);
  const { items, pending, stillWorking, bootPhase, compacting, autoRetryIn, tokenStats } = state;
  const transcript = useStickToBottom();
  const isBlocked = pending || Boolean(disabledReason);

  function send(text: string): boolean {
    transcript.stick();
    return chat.send(text);
  }

  const reportTokenStats = useEffectEvent((stats: TokenStats) => props.onTokenStats?.(stats));
  useEffect(() => reportTokenStats(tokenStats), [tokenStats]);

  const isWorking = pending || stillWorking;
  const reportWorking = useEffectEvent((isWorking: boolean) => props.onWorkingChange?.(isWorking));
  useEffect(() => reportWorking(isWorking), [isWorking]);

  const hasAutoStarted = useRef(false);
  const autoStart = useEffectEvent((prompt: string) => {
    // Read from the chat itself: a re-attachment at mount has started, but hasn't been rendered yet.
    if (hasAutoStarted.current || chat.getState().pending) return;
    hasAutoStarted.current = true;
    send(prompt);
    props.onAutoStarted?.();
  });
  useEffect(() => {
    if (autoStartPrompt && !isBlocked) autoStart(autoStartPrompt);
  }, [autoStartPrompt, isBlocked]);

  const lastMessageControls = (id: string): LastMessageProps => ({
    bootPhase,
    compacting,
    retry: {
      onRetry: () => chat.retryMessage(id),
      disabled: pending,
      autoRetryIn,
      onCancelAutoRetry: chat.cancelAutoRetry,
    },
    onContinue: { onContinue: chat.continueBuilding, disabled: pending },
    onPickDesign: isBlocked ? undefined : send,
  });
  const shared = { appId, showRaw, onAnswerQuestion: chat.answerQuestion };

  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <div ref={transcript.ref} role="log" className="min-h-0 flex-1 overflow-y-auto [scrollbar-width:thin]">
        <div className="wrap-break-word flex min-h-full select-text flex-col gap-3 p-3">
          {items.length === 0 && <EmptyChat />}
          <CurrentDesignKeyContext value={latestProposalKey(items)}>
            {items.map(item => (
              <BuilderMessage
                key={item.id}
                message={item}
                {...shared}
                {...(item === items.at(-1) && lastMessageControls(item.id))}
              />
            ))}
          </CurrentDesignKeyContext>
          {stillWorking && <BusyLine>{t('stillWorking')}</BusyLine>}
        </div>
      </div>
      <div className="flex shrink-0 flex-col gap-1.5 px-3 pt-1 pb-2.5">
        <ChatComposer
          appId={appId}
          pending={pending}
          disabledReason={disabledReason}
          onSend={send}
          onCancel={chat.cancel}
          tierPicker={
            tierAccess.length > 0 && (
              <ModelTierPicker
                tiers={tierAccess}
                tier={modelTier}
                onTierChange={setModelTier}
                creditBalanceMicro={creditBalanceMicro}
              />
            )
          }
        />
        <TokenUsageLine stats={tokenStats} lastTurn={state.lastTurn} liveTurn={state.liveTurn} showDetail={showRaw} />
      </div>
    </div>
  );
}

/** The selected tier. Whenever the rows show it to be locked, it moves to one that is usable. */
function useModelTier(rows: TierAccess['tiers'], initial: ModelTier | null | undefined) {
  const [selected, select] = useState(initial);
  const tier = rows.length > 0 ? pickDefaultTier(rows, selected) : selected;
  if (tier !== selected) select(tier);
  return [tier ?? 'basic', select] as const;
}

function EmptyChat(): ReactNode {
  const t = useTranslations('builder.chat.empty');
  return (
    <div className="m-auto flex flex-col gap-1.5 px-4 text-center text-[12.5px] text-shell-muted">
      <p className="mb-2 font-semibold text-[14px] text-shell-fg">{t('describePrompt')}</p>
      {(['tryLabel', 'example1', 'example2', 'example3'] as const).map(key => (
        <p key={key}>{t(key)}</p>
      ))}
    </div>
  );
}
