import { createContext, memo, type ReactNode, use } from 'react';
import { useTranslations } from 'use-intl';
import { type AnswerQuestion, QuestionBlock } from '#app-renderer/chat/question-block.tsx';
import { HIDDEN_WITHOUT_CONTENT, Speaker } from '#app-renderer/chat/speaker.tsx';
import { ThinkingBlock } from '#app-renderer/chat/thinking-block.tsx';
import { IconGlyph } from '#platform/ui-kit/icons/icon-glyph.tsx';
import { publicBaseUrl } from '#platform/ui-kit/public-base-url.ts';
import { DesignProposalsCard } from '../proposals/design-proposals-card.tsx';
import { proposalKey } from '../proposals/proposal-blocks.ts';
import type { SendMessage } from '../proposals/use-design-pick.ts';
import { groupTranscriptBlocks, type TranscriptBlockGroup } from './group-transcript-blocks.ts';
import {
  BusyLine,
  type ContinueControls,
  ErrorBox,
  MaxTurnsNotice,
  PausedTurnNotice,
  RetryBar,
  type RetryControls,
  TypingIndicator,
} from './message-notices.tsx';
import { BuilderProgressSteps } from './progress/builder-progress-steps.tsx';
import {
  type AssistantChatItem,
  type BuilderChatItem,
  type ChatAttachment,
  pauseCodeOf,
  type UserChatItem,
} from './turn/chat-items.ts';

export interface BuilderMessageProps extends Partial<LastMessageProps> {
  readonly appId: string;
  readonly message: BuilderChatItem;
  /** Debug mode: raw tool calls and the full thinking text. */
  readonly showRaw: boolean;
  readonly onAnswerQuestion: AnswerQuestion;
}

/** Given only to the last message, so that the props of all others stay equal during a turn. */
export interface LastMessageProps {
  readonly bootPhase: string | null;
  readonly compacting: boolean;
  readonly retry: RetryControls;
  readonly onContinue: ContinueControls;
  readonly onPickDesign: SendMessage | undefined;
}

/** The `proposalKey` of the chat's newest proposals. A context, so that a new round re-renders only the cards. */
export const CurrentDesignKeyContext = createContext<string | undefined>(undefined);

/** Off-screen messages skip layout and paint. The clip margin leaves room for focus rings. */
const MESSAGE =
  'relative flex flex-col [contain-intrinsic-height:auto_80px] [content-visibility:auto] [overflow-clip-margin:8px]';
const BUBBLE = 'max-w-[86%] whitespace-pre-wrap rounded-2xl px-3 py-2 text-[13px] leading-5';

export const BuilderMessage = memo(function BuilderMessage({ message, ...props }: BuilderMessageProps): ReactNode {
  if (message.role === 'user') return <UserMessage appId={props.appId} message={message} />;
  return <AssistantMessage message={message} {...props} />;
});

function UserMessage({ appId, message }: { readonly appId: string; readonly message: UserChatItem }): ReactNode {
  return (
    <div className={`${MESSAGE} items-end gap-1.5`}>
      <Speaker who="user" />
      {message.text && <p className={`${BUBBLE} rounded-br-md bg-shell-accent text-white`}>{message.text}</p>}
      {message.attachments && <MessageAttachmentList appId={appId} attachments={message.attachments} />}
    </div>
  );
}

/** Links to the service, opened in the browser. There are no thumbnails: a host window can't load them. */
function MessageAttachmentList({ appId, attachments }: { appId: string; attachments: readonly ChatAttachment[] }) {
  return (
    <div className="flex max-w-[86%] flex-wrap justify-end gap-1.5">
      {attachments.map(({ id, name }) => (
        <a
          key={id}
          href={`${publicBaseUrl()}/api/apps/${encodeURIComponent(appId)}/assets/${encodeURIComponent(id)}/preview`}
          target="_blank"
          rel="noreferrer"
          title={name}
          className="flex max-w-44 items-center gap-1.5 rounded-lg border bg-shell-surface px-2 py-1 text-[12px] hover:bg-shell-subtle"
        >
          <IconGlyph name="file" size={13} className="text-shell-muted" />
          <span className="truncate">{name}</span>
        </a>
      ))}
    </div>
  );
}

interface AssistantMessageProps extends BuilderMessageProps {
  readonly message: AssistantChatItem;
}

function AssistantMessage(props: AssistantMessageProps): ReactNode {
  const { message, bootPhase, compacting, retry, onContinue } = props;
  const { id, blocks, status, errorMessage, stopReason } = message;
  const t = useTranslations('builder.chat');
  const groups = groupTranscriptBlocks(blocks, id);
  const isStreaming = status === 'streaming';
  const isWaiting = isStreaming && blocks.length === 0;
  const pauseCode = status === 'error' ? pauseCodeOf(stopReason) : undefined;
  return (
    <div className={`${MESSAGE} gap-2 ${HIDDEN_WITHOUT_CONTENT}`}>
      <Speaker who="assistant" />
      {isWaiting && bootPhase && <BusyLine>{t(bootPhase === 'container' ? 'bootContainer' : 'bootRunner')}</BusyLine>}
      {isWaiting && !bootPhase && !compacting && <TypingIndicator />}
      {groups.map(group => (
        <BlockGroup key={group.index} {...props} group={group} streaming={isStreaming && group === groups.at(-1)} />
      ))}
      {isStreaming && compacting && <BusyLine>{t('compacting')}</BusyLine>}
      {errorMessage && !pauseCode && <ErrorBox>{errorMessage}</ErrorBox>}
      {pauseCode && <PausedTurnNotice code={pauseCode} controls={onContinue} />}
      {retry && status === 'error' && !pauseCode && <RetryBar retry={retry} />}
      {onContinue && stopReason === 'max_turns' && <MaxTurnsNotice controls={onContinue} />}
    </div>
  );
}

interface BlockGroupProps extends AssistantMessageProps {
  readonly group: TranscriptBlockGroup;
  /** The turn is still adding to this group. */
  readonly streaming: boolean;
}

function BlockGroup(props: BlockGroupProps): ReactNode {
  const { group, message, streaming, showRaw, onPickDesign, onAnswerQuestion } = props;
  if (group.kind === 'tools')
    return <BuilderProgressSteps steps={group.steps} streaming={streaming} showRaw={showRaw} />;
  if (group.kind === 'designs') {
    const currentDesignKey = use(CurrentDesignKeyContext);
    const superseded = currentDesignKey !== undefined && currentDesignKey !== proposalKey(group.proposals);
    return <DesignProposalsCard proposals={group.proposals} onPickDesign={onPickDesign} superseded={superseded} />;
  }
  const { block } = group;
  switch (block.kind) {
    case 'text':
      return (
        <p aria-busy={streaming} className={`${BUBBLE} self-start rounded-bl-md border bg-shell-surface`}>
          {block.text}
        </p>
      );
    case 'thinking':
      return <ThinkingBlock {...block} streaming={streaming} variant="shell" showFull={showRaw} />;
    default:
      // Nothing waits for the answer once the turn has ended. After an error it may go on in the service.
      return (
        <QuestionBlock
          block={block}
          onAnswer={message.status === 'done' ? undefined : onAnswerQuestion}
          variant="shell"
        />
      );
  }
}
