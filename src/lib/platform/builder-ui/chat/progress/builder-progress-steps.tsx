/*
 * Renders a run of tool calls as a checklist, with a heading for each phase and a status icon and
 * phrase for each step. Grouping and wording come from `groupStepsByPhase`; the code here adds the
 * status, which follows from `isError` and from whether the step is the last one of a run that is
 * still streaming. The component is memoised with its own comparison, which looks at the content
 * of the steps and not at the identity of the array.
 */
import { Bot, Check, Database, LayoutTemplate, type LucideIcon, Palette, Search, Wrench } from 'lucide-react';
import { memo, type ReactNode } from 'react';
import { useMessages, useTranslations } from 'use-intl';
import { stripToolName } from '#platform/agent/transcript-replay.ts';
import { BusySpinner } from '#platform/ui-kit/controls/busy-spinner.tsx';
import { groupStepsByPhase, type ToolStep } from './step-phrases.ts';
import type { ToolPhase } from './tool-labels.ts';

export interface BuilderProgressStepsProps {
  readonly steps: readonly ToolStep[];
  /** The last step is still running. */
  readonly streaming: boolean;
  /** Debug mode: also show each call's input and result. */
  readonly showRaw: boolean;
}

const TOOL_PHASE_ICONS: Readonly<Record<ToolPhase, LucideIcon>> = {
  understand: Search,
  data: Database,
  ui: LayoutTemplate,
  agent: Bot,
  looks: Palette,
  other: Wrench,
};

type StepStatus = 'error' | 'active' | 'done';

const PHRASE_CLASSES: Readonly<Record<StepStatus, string>> = {
  error: 'text-shell-muted',
  active: 'font-semibold',
  done: 'text-shell-fg/85',
};

/** A run of the Builder's tool calls as a checklist under phase headings. */
export const BuilderProgressSteps = memo(function BuilderProgressSteps({
  steps,
  streaming,
  showRaw,
}: BuilderProgressStepsProps): ReactNode {
  const t = useTranslations('builder.progress.phases');
  const groups = groupStepsByPhase(steps, useMessages().builder.progress);
  // Undefined once streaming has ended, so that no row matches and each step without an error
  // counts as done. The comparisons below are by identity, which works because `groupStepsByPhase`
  // puts the very same step objects into its rows.
  const activeStep = streaming ? steps.at(-1) : undefined;
  return (
    <div aria-busy={streaming} className="flex flex-col gap-2.5 rounded-xl border bg-shell-surface/60 px-3 py-2.5">
      {groups.map(({ phase, rows }) => {
        const Icon = TOOL_PHASE_ICONS[phase];
        // The active step is the last of the run, so only the last group can be highlighted. With
        // two `data` steps followed by a running `ui` step, the `data` heading gets the finished
        // colour and the `ui` heading the accent.
        const color = rows.at(-1)?.step === activeStep ? 'text-shell-accent-text' : 'text-shell-ok';
        // The first step of a group stays the same while later steps are appended, so its seed is
        // a stable key and the growing group keeps its DOM nodes.
        return (
          <div key={rows[0]?.step.seed}>
            <p className={`flex items-center gap-2 font-semibold text-[11.5px] ${color}`}>
              <Icon size={14} />
              {t(phase)}
            </p>
            <ul className="mt-1.5 flex flex-col gap-1.5">
              {rows.map(({ step, phrase }) => {
                // An error takes precedence, so a failed last step shows the error mark even while
                // the run is streaming.
                const status = step.isError ? 'error' : step === activeStep ? 'active' : 'done';
                return (
                  <li key={step.seed} data-status={status} className="flex gap-2 text-[12.5px] leading-4">
                    <ToolStepStatusIcon status={status} />
                    <div className="min-w-0 flex-1">
                      <p className={PHRASE_CLASSES[status]}>{phrase}</p>
                      {showRaw && <ToolCallRawDetail {...step} />}
                    </div>
                  </li>
                );
              })}
            </ul>
          </div>
        );
      })}
    </div>
  );
}, showSameSteps);

/**
 * The step fields that the output depends on. If the rendering starts to use another one, it must
 * be added here, or a change to it alone would leave the old list on screen. Values are compared
 * with `===`, so an `input` object that was rebuilt with equal content counts as changed and
 * merely costs a render.
 */
const STEP_FIELDS = ['seed', 'name', 'input', 'result', 'isError'] as const;

/** The streaming message regroups its blocks on every frame, so its finished lists get new but equal steps. */
function showSameSteps(a: BuilderProgressStepsProps, b: BuilderProgressStepsProps): boolean {
  if (a.streaming !== b.streaming || a.showRaw !== b.showRaw || a.steps.length !== b.steps.length) return false;
  return a.steps.every((step, index) => STEP_FIELDS.every(field => step[field] === b.steps[index]?.[field]));
}

const STATUS_ICONS: Readonly<Record<StepStatus, { readonly className: string; readonly glyph: ReactNode }>> = {
  error: { className: 'bg-shell-warn/15 font-bold text-[10px] text-shell-warn', glyph: '!' },
  active: { className: 'text-shell-accent', glyph: <BusySpinner /> },
  done: { className: 'bg-shell-ok text-shell-surface', glyph: <Check size={9} strokeWidth={3.5} /> },
};

function ToolStepStatusIcon({ status }: { readonly status: StepStatus }): ReactNode {
  const { className, glyph } = STATUS_ICONS[status];
  return (
    <span className={`mt-px grid size-3.5 shrink-0 place-items-center rounded-full leading-none ${className}`}>
      {glyph}
    </span>
  );
}

const RAW_BLOCK = 'mt-1 max-h-40 overflow-auto whitespace-pre-wrap break-all rounded-md bg-shell-subtle p-1.5';

/**
 * A missing, null or empty value drops its block, so a call without a result shows only its name
 * and input. A result of 0 or false does appear, because it has become the non-empty text "0" or
 * "false" by then.
 */
function ToolCallRawDetail({ name, input, result, isError }: ToolStep): ReactNode {
  const [inputText, resultText] = [stringifyToolValue(input), stringifyToolValue(result)];
  return (
    <div className="mt-1 font-mono text-[10.5px] text-shell-muted">
      {stripToolName(name)}
      {inputText && <pre className={RAW_BLOCK}>{inputText}</pre>}
      {resultText && (
        <pre className={`${RAW_BLOCK} ${isError ? 'text-shell-danger' : ''}`}>
          {isError ? '✗ ' : '→ '}
          {resultText}
        </pre>
      )}
    </div>
  );
}

/** Inputs and results were parsed from JSON, so serialising them can't throw. */
function stringifyToolValue(value: unknown): string {
  if (value === undefined || value === null) return '';
  // Strings are shown as they are; serialising them would add quotes and turn line breaks into
  // `\n`.
  return typeof value === 'string' ? value : JSON.stringify(value, null, 2);
}
