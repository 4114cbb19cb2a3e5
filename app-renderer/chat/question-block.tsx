/*
 * Shows an agent's questions as a form and, once they are answered, as a list. `QuestionForm`
 * holds one draft per question and passes each to a stateless `QuestionField`, which returns a
 * whole new draft on every change. On submit, the drafts become answer texts keyed by question and
 * go to the owner's handler. The form doesn't switch to the list itself: that happens when the
 * owner supplies a block with the answered status and its answers.
 */
import { type ReactNode, type SyntheticEvent, useId, useState } from 'react';
import { useTranslations } from 'use-intl';
import { errorMessage } from '#base/error-message.ts';
import { ownField } from '#base/records.ts';
import type {
  AgentAnswers,
  AgentQuestion,
  QuestionBlock as QuestionBlockData,
} from '#platform/agent/transcript-blocks.ts';
import { useKeptState } from '#platform/ui-kit/hooks/use-kept-state.ts';
import { IconGlyph } from '#platform/ui-kit/icons/icon-glyph.tsx';
import { keepValue } from '#platform/ui-kit/kept-values.ts';
import { type BlockVariant, QUESTION_BLOCK_TONES, type QuestionTone } from './block-tones.ts';

/**
 * Should settle only when the outcome is known. The form stays locked until then, and a rejection
 * unlocks it for another try.
 */
export type AnswerQuestion = (questionId: string, answers: AgentAnswers) => Promise<unknown>;

export interface QuestionBlockProps {
  readonly block: QuestionBlockData;
  /** Without it the form is shown but disabled. A rejection is shown in the form. */
  readonly onAnswer?: AnswerQuestion | undefined;
  /**
   * Selects the set of colours; "app" if left out.
   */
  readonly variant?: BlockVariant;
}

/** An agent's multiple-choice questions: a form while pending, then the list of answers. */
export function QuestionBlock({ block, onAnswer, variant = 'app' }: QuestionBlockProps): ReactNode {
  const tone = QUESTION_BLOCK_TONES[variant];
  // Both the status and the answers are needed for the list. A block marked as answered but
  // without answers still shows the form.
  return (
    <div className={`w-full rounded-xl border ${tone.width} ${tone.card}`}>
      {block.status === 'answered' && block.answers ? (
        <AnswerList questions={block.questions} answers={block.answers} tone={tone} />
      ) : (
        <QuestionForm block={block} onAnswer={onAnswer} tone={tone} />
      )}
    </div>
  );
}

interface AnswerListProps {
  readonly questions: readonly AgentQuestion[];
  /**
   * Keyed by the text of the question, not by its index.
   */
  readonly answers: AgentAnswers;
  readonly tone: QuestionTone;
}

/**
 * A question without an entry in the answers is still listed, with an empty answer.
 */
function AnswerList({ questions, answers, tone }: AnswerListProps): ReactNode {
  return (
    <ul className="flex flex-col gap-2 p-3">
      {questions.map(({ question }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: questions have no ids and are never reordered
        <li key={index} className="flex gap-2">
          <span className={`mt-px grid size-4 shrink-0 place-items-center rounded-full ${tone.answeredIcon}`}>
            <IconGlyph name="check" size={11} />
          </span>
          <div className="wrap-anywhere min-w-0">
            <p className={`text-xs ${tone.answeredQuestion}`}>{question}</p>
            <p className={`font-medium text-[13px] ${tone.answeredAnswer}`}>{ownField(answers, question) ?? ''}</p>
          </div>
        </li>
      ))}
    </ul>
  );
}

/**
 * Stands in `picks` for the free-text choice. `answerText` replaces it with the typed text, so
 * this marker itself is not sent.
 */
const OTHER = '__other';

/** The user's input for one question. */
interface Draft {
  /** Option labels or `OTHER`, in the order they were picked. */
  readonly picks: readonly string[];
  /**
   * Kept as typed, even after Other is unpicked, so picking it again brings the text back. It only
   * counts while `OTHER` is among the picks.
   */
  readonly otherText: string;
}

/**
 * Shared by all questions that haven't been touched, so drafts must be replaced and never changed
 * in place.
 */
const EMPTY_DRAFT: Draft = { picks: [], otherText: '' };

/**
 * Needs at least one pick, and text that isn't blank if Other is picked. Picks of A and Other with
 * only spaces typed are incomplete, although A alone would do.
 */
const isComplete = ({ picks, otherText }: Draft): boolean =>
  picks.length > 0 && (!picks.includes(OTHER) || otherText.trim() !== '');

/**
 * Joins the picks in the order they were made: B, A and Other with "x " typed give "B, A, x". A
 * single choice gives just its label.
 */
const answerText = ({ picks, otherText }: Draft): string =>
  picks.map(pick => (pick === OTHER ? otherText.trim() : pick)).join(', ');

interface QuestionFormProps extends Pick<QuestionBlockProps, 'block' | 'onAnswer'> {
  readonly tone: QuestionTone;
}

function QuestionForm({ block: { questionId, questions }, onAnswer, tone }: QuestionFormProps): ReactNode {
  const t = useTranslations('builder.questionBlock');
  // Named after the question, so that a form mounted again for the same question finds what was
  // filled in.
  const keptAs = `answer ${questionId}`;
  // Drafts are stored by question index. An untouched question has no entry, and `draftAt`
  // supplies the empty draft for it.
  const [drafts, setDrafts] = useKeptState<Readonly<Record<number, Draft>>>(keptAs, {});
  const [isSending, setIsSending] = useState(false);
  const [error, setError] = useState<string>();
  const draftAt = (index: number) => drafts[index] ?? EMPTY_DRAFT;
  // Every question must be complete; there are no optional ones.
  const canSubmit = onAnswer !== undefined && questions.every((_, index) => isComplete(draftAt(index)));

  async function submit(event: SyntheticEvent): Promise<void> {
    // Keeps the browser from submitting the form itself, which would load a new page.
    event.preventDefault();
    // The button is only marked as disabled for assistive technology while sending, so a second
    // click can still get here and must not send the answers twice.
    if (isSending) return;
    setIsSending(true);
    // Takes away the error of the last attempt as soon as a new one starts.
    setError(undefined);
    try {
      const answers = questions.map(({ question }, index) => [question, answerText(draftAt(index))]);
      await onAnswer?.(questionId, Object.fromEntries(answers));
      // The form itself stays as it is, disabled, until the owner marks the block as answered.
      keepValue(keptAs, {});
    } catch (failure) {
      // Only a failure ends the sending state. The drafts are untouched, so the user can submit
      // again at once.
      setError(errorMessage(failure));
      setIsSending(false);
    }
  }

  return (
    // Each form is its own radio scope, so a block that is shown twice doesn't share its radio groups.
    <form onSubmit={event => void submit(event)}>
      <fieldset
        disabled={isSending || !onAnswer}
        className={`min-w-0 divide-y disabled:pointer-events-none disabled:opacity-60 ${tone.divider}`}
      >
        {questions.map((question, index) => (
          <QuestionField
            // biome-ignore lint/suspicious/noArrayIndexKey: questions have no ids and are never reordered
            key={index}
            name={`${questionId}-${index}`}
            question={question}
            draft={draftAt(index)}
            onChange={draft => setDrafts({ ...drafts, [index]: draft })}
            tone={tone}
          />
        ))}
      </fieldset>
      <div className="flex items-center justify-end gap-2 px-3 pb-3">
        {error && (
          <p role="alert" className={`min-w-0 flex-1 break-words text-xs ${tone.error}`}>
            {error}
          </p>
        )}
        <button
          type="submit"
          disabled={!canSubmit}
          aria-disabled={isSending}
          className={`h-7 shrink-0 rounded-full px-3.5 font-semibold text-xs disabled:pointer-events-none disabled:opacity-50 aria-disabled:opacity-50 ${tone.submit}`}
        >
          {isSending && onAnswer ? t('sending') : t('submit')}
        </button>
      </div>
    </form>
  );
}

interface QuestionFieldProps {
  /**
   * Shared by the inputs of one question, which is what makes its radio buttons exclude each
   * other. It contains the index because one block can hold several questions.
   */
  readonly name: string;
  readonly question: AgentQuestion;
  readonly draft: Draft;
  /**
   * Receives the complete draft, not just the changed part, and the form stores it under the
   * question's index.
   */
  readonly onChange: (draft: Draft) => void;
  readonly tone: QuestionTone;
}

function QuestionField({ name, question, draft, onChange, tone }: QuestionFieldProps): ReactNode {
  const t = useTranslations('builder.questionBlock');
  // Generated rather than built from the question id, so it stays unique on the page when the same
  // block is shown twice.
  const titleId = useId();
  // A question without options still offers Other, which makes it a plain text question. Without
  // `multiSelect` it takes one answer.
  const { header, options = [], multiSelect: multi = false } = question;
  const { picks } = draft;
  // Other always comes last, whatever options the agent gave.
  const choices = [
    ...options.map(({ label, description }) => ({ value: label, label, description })),
    { value: OTHER, label: t('other'), description: undefined },
  ];
  // A single choice replaces the previous pick. Multiple choice toggles: with C, B, A picked,
  // clicking C leaves B, A, and clicking it once more gives B, A, C. This order is the one in
  // which the answer is sent.
  const picksAfter = (value: string) => {
    if (!multi) return [value];
    return picks.includes(value) ? picks.filter(pick => pick !== value) : [...picks, value];
  };
  return (
    <fieldset aria-labelledby={titleId} className="flex min-w-0 flex-col gap-1.5 break-words p-3">
      {header && (
        <span className={`self-start rounded-full px-2 py-0.5 font-semibold text-[10px] tracking-wide ${tone.header}`}>
          {header}
        </span>
      )}
      <p id={titleId} className={`font-medium text-[13px] ${tone.question}`}>
        {question.question}
      </p>
      {choices.map(({ value, label, description }) => {
        // Also decides whether the text field under Other is mounted, and mounting is what gives
        // that field the focus.
        const picked = picks.includes(value);
        return (
          <div
            key={value}
            className={`rounded-lg border ${tone.optionFocus} ${picked ? tone.optionPicked : tone.option}`}
          >
            <label className="relative flex gap-2 px-2.5 py-2">
              <input
                type={multi ? 'checkbox' : 'radio'}
                name={name}
                value={value}
                checked={picked}
                onChange={() => onChange({ ...draft, picks: picksAfter(value) })}
                className="sr-only"
              />
              <ChoiceIndicator multi={multi} picked={picked} tone={tone} />
              <span className="min-w-0">
                <span className={`block text-[13px] leading-4 ${tone.label}`}>{label}</span>
                {description && <span className={`mt-0.5 block text-xs ${tone.description}`}>{description}</span>}
              </span>
            </label>
            {value === OTHER && picked && (
              <div className="pr-2.5 pb-2 pl-8">
                <input
                  ref={focusWithoutScrolling}
                  value={draft.otherText}
                  placeholder={t('typeAnswer')}
                  aria-label={t('typeAnswer')}
                  onChange={event => onChange({ ...draft, otherText: event.target.value })}
                  className={`h-7 w-full rounded-md border px-2 text-[13px] outline-none ${tone.input}`}
                />
              </div>
            )}
          </div>
        );
      })}
    </fieldset>
  );
}

/**
 * Defined outside the component so that the ref stays the same function. React then calls it when
 * the field mounts, and with null when it goes; a function created inline would take the focus
 * again on every render. The page doesn't jump, because scrolling is turned off.
 */
const focusWithoutScrolling = (input: HTMLInputElement | null): void => input?.focus({ preventScroll: true });

/**
 * Draws the visible mark, since the real input is there only for keyboards and screen readers. A
 * square with a check means several answers are allowed, a circle with a dot means one.
 */
function ChoiceIndicator({ multi, picked, tone }: { multi: boolean; picked: boolean; tone: QuestionTone }): ReactNode {
  return (
    <span
      className={`grid size-[16px] shrink-0 place-items-center border ${multi ? 'rounded-[5px]' : 'rounded-full'} ${picked ? tone.markPicked : tone.mark}`}
    >
      {picked &&
        (multi ? <IconGlyph name="check" size={12} /> : <span className="size-[6px] rounded-full bg-current" />)}
    </span>
  );
}
