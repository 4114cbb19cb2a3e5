/*
 * Draws the conversation with one agent as a scrolling log above a text box, and runs a turn for
 * each prompt sent. The shared message list is narrowed to this agent, and the typed text is a
 * draft held by the panel, so that the turn logic can clear it and put it back. The Send button,
 * the Enter key and the suggestion chips all end in the same `send`. While its turn runs,
 * `running` locks these controls.
 */
import { type ReactNode, useLayoutEffect, useMemo, useRef } from 'react';
import { useTranslations } from 'use-intl';
import { ChatMessage } from '#app-renderer/chat/chat-message.tsx';
import { useMessages } from '#app-renderer/chat/use-messages.ts';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { useActionDeps, useRuntime } from '#platform/runtime/react/runtime-hooks.ts';
import { runAgentInvocation } from '#platform/runtime/turns/agent-turn.ts';
import { notifyTurnResult, primeTurnNotification } from '#platform/runtime/turns/turn-notification.ts';
import { WritingArea } from '#platform/ui-kit/controls/writing-area.tsx';
import { useBusy } from '#platform/ui-kit/hooks/use-busy.ts';
import { useImeSafeEnter } from '#platform/ui-kit/hooks/use-ime-safe-enter.ts';
import { useKeptState } from '#platform/ui-kit/hooks/use-kept-state.ts';
import { FIELD_CLASS } from '../input/field.tsx';

type ChatPanelProps = ComponentRendererProps<'ChatPanel'>;

/**
 * Full class names, because Tailwind finds classes by scanning the source text and would miss a
 * name put together from parts.
 */
const CHAT_LOG_HEIGHTS = { sm: 'h-[16rem]', md: 'h-[24rem]', lg: 'h-[32rem]' };

export function ChatPanelComponent({ node, interpolate }: ChatPanelProps): ReactNode {
  const { agent, title, placeholder, height = 'md', suggestions = [] } = node;
  const t = useTranslations('runtime.chatPanel');
  const allMessages = useMessages();
  // The default value makes a message without an `agentName` count as this agent's, so such a
  // message appears whichever agent the panel is for.
  const messages = useMemo(
    () => allMessages.filter(({ agentName = agent }) => agentName === agent),
    [allMessages, agent],
  );
  const { sessionId } = useRuntime();
  // Session and agent are both in the key, so text typed for one agent or session doesn't turn up
  // in the panel of another.
  const [draft, setDraft] = useKeptState(`chat ${sessionId} ${agent}`, '');
  // `draft` here is the text of the render in which `send` was called. With "hello" typed, the
  // start empties the box and a refusal puts "hello" back. After a click on a suggestion, a
  // refusal likewise restores what was typed, not the suggestion.
  const { running, send } = useTurn(node, { onStart: () => setDraft(''), onRefused: () => setDraft(draft) });

  const log = useRef<HTMLDivElement>(null);
  // Not on `messages`, which is also a new array when only another agent's message has changed.
  const newest = messages.at(-1);
  // A layout effect scrolls before the browser paints, so a new message isn't first seen with the
  // log at its old position. `instant` also overrides any smooth scrolling set by a style.
  useLayoutEffect(() => {
    if (newest) log.current?.scrollTo({ top: log.current.scrollHeight, behavior: 'instant' });
  }, [newest]);

  return (
    <div className="kivo-chat flex flex-col overflow-hidden rounded-lg border bg-background">
      {title && <h3 className="border-b px-3 py-2 font-semibold text-sm">{interpolate(title)}</h3>}
      <div
        ref={log}
        role="log"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: a scrolling area must be reachable by keyboard
        tabIndex={0}
        className={`kivo-chat-log flex flex-col gap-3 overflow-y-auto p-3 -outline-offset-2 ${CHAT_LOG_HEIGHTS[height]}`}
      >
        {messages.length === 0 && (
          <EmptyChat
            hint={placeholder ? interpolate(placeholder) : t('emptyHint')}
            suggestions={suggestions.map(({ label }) => interpolate(label))}
            running={running}
            onSend={send}
          />
        )}
        {messages.map(message => (
          <ChatMessage key={message.id} message={message} />
        ))}
      </div>
      <Composer draft={draft} onDraft={setDraft} running={running} onSend={send} />
    </div>
  );
}

/**
 * `onRefused` can only follow `onStart`, so it can undo what was done there.
 */
interface TurnEvents {
  /** Called only if the turn is really requested. */
  readonly onStart: () => void;
  /** The agent is busy elsewhere and didn't take the prompt. */
  readonly onRefused: () => void;
}

/** Runs one turn at a time. */
function useTurn({ agent, allowedOperations }: ChatPanelProps['node'], { onStart, onRefused }: TurnEvents) {
  const { readOnly } = useRuntime();
  const { store, appId, sessionId, transport, t } = useActionDeps();
  const [running, run] = useBusy();
  const { pushToast } = store.getState();

  // Both guards come before `onStart`, so a prompt that can't be sent from a read-only share or
  // without a session leaves the draft as it was.
  async function runTurn(prompt: string): Promise<void> {
    if (readOnly) return pushToast(t('readOnlyShare'), 'info');
    if (!sessionId) return console.warn('ChatPanel: no sessionId in runtime context');
    onStart();
    primeTurnNotification();
    const request = { appId, sessionId, agentName: agent, prompt, allowedOperations };
    const { ok, error } = await runAgentInvocation({ ...request, store, transport });
    // Success and every failure but `agent_busy` end here with a notification. A refused prompt
    // falls through to get its text restored and a toast.
    if (error !== 'agent_busy') return notifyTurnResult(ok, appId, t);
    onRefused();
    pushToast(t('agentStillRunning'), 'info');
  }

  const send = (text: string) => {
    // Enter in the text box calls `send` even when the button is disabled for a blank draft, so
    // blank text has to be stopped here. " hi " goes out as "hi".
    if (text.trim()) run(() => runTurn(text.trim()));
  };
  return { running, send };
}

interface SenderProps {
  readonly running: boolean;
  readonly onSend: (text: string) => void;
}

interface EmptyChatProps extends SenderProps {
  readonly hint: string;
  readonly suggestions: readonly string[];
}

/**
 * A suggestion is sent directly and never passes through the draft. Without suggestions only the
 * hint is drawn.
 */
function EmptyChat({ hint, suggestions, running, onSend }: EmptyChatProps): ReactNode {
  if (suggestions.length === 0) return <p className="text-muted-foreground text-sm">{hint}</p>;
  return (
    <div className="kivo-chat-empty m-auto flex max-w-full flex-col items-center gap-3 text-center">
      <p className="max-w-full font-medium text-base">{hint}</p>
      <div className="flex max-w-full flex-wrap justify-center gap-2">
        {suggestions.map((suggestion, index) => (
          <button
            // biome-ignore lint/suspicious/noArrayIndexKey: suggestions may repeat
            key={index}
            type="button"
            disabled={running}
            onClick={() => onSend(suggestion)}
            className="kivo-chip max-w-full rounded-full border border-input bg-background px-3 py-1 text-sm hover:bg-muted disabled:opacity-50"
          >
            {suggestion}
          </button>
        ))}
      </div>
    </div>
  );
}

interface ComposerProps extends SenderProps {
  readonly draft: string;
  readonly onDraft: (text: string) => void;
}

/**
 * Keeps no text of its own: each edit goes up through `onDraft` and comes back as `draft`.
 */
function Composer({ draft, onDraft, running, onSend }: ComposerProps): ReactNode {
  const t = useTranslations('runtime.chatPanel');
  const { compositionProps, isSubmitEnter } = useImeSafeEnter();

  return (
    <div className="kivo-chat-composer flex items-end gap-2 border-t p-2">
      <WritingArea
        rows={2}
        text={draft}
        // `disabled` would drop the keyboard focus.
        readOnly={running}
        aria-disabled={running}
        aria-label={t('inputPlaceholder')}
        placeholder={t('inputPlaceholder')}
        {...compositionProps}
        onWrite={onDraft}
        onKeyDown={event => {
          // Other keys leave here with their default action intact, so typing goes on as usual.
          if (!isSubmitEnter(event)) return;
          // Otherwise the Enter that sends the prompt would also put a line break into the text
          // box.
          event.preventDefault();
          onSend(draft);
        }}
        className={`${FIELD_CLASS} min-w-0 flex-1 resize-none px-3 py-1.5 text-sm outline-offset-0 aria-disabled:opacity-60`}
      />
      <button
        type="button"
        disabled={running || draft.trim() === ''}
        onClick={() => onSend(draft)}
        className="kivo-chat-send h-9 min-w-16 shrink-0 rounded-md bg-primary px-3 font-medium text-primary-foreground text-sm hover:opacity-90 disabled:opacity-50"
      >
        {running ? '…' : t('send')}
      </button>
    </div>
  );
}
