import { Fragment, type ReactNode } from 'react';

interface StepHeaderProps {
  readonly labels: readonly string[];
  readonly current: number;
  readonly onMove: (step: number) => void;
}

const DISC = 'flex size-5 shrink-0 items-center justify-center rounded-full text-[10px] tabular-nums';

/** Classes for steps before, at and after the current one. */
const STEP_CLASSES = {
  done: { button: 'text-muted-foreground hover:bg-muted', disc: 'bg-primary/20 text-primary' },
  current: { button: 'bg-primary/10 font-medium text-foreground', disc: 'bg-primary text-primary-foreground' },
  later: { button: 'text-muted-foreground/70', disc: 'border border-border bg-background' },
};

/** The row of step indicators. Clicking a completed step goes back to it. */
export function StepHeader({ labels, current, onMove }: StepHeaderProps): ReactNode {
  return (
    <ol className="flex flex-wrap items-center gap-x-1 gap-y-2">
      {labels.map((label, index) => {
        const status = index < current ? 'done' : index === current ? 'current' : 'later';
        const { button, disc } = STEP_CLASSES[status];
        const line = status === 'later' ? 'bg-border' : 'bg-primary/50';
        return (
          // biome-ignore lint/suspicious/noArrayIndexKey: steps are identified by index
          <Fragment key={index}>
            {index > 0 && <li aria-hidden="true" className={`h-px min-w-4 max-w-10 flex-1 ${line}`} />}
            <li>
              <button
                type="button"
                disabled={status === 'later'}
                aria-current={status === 'current' ? 'step' : undefined}
                onClick={() => status === 'done' && onMove(index)}
                className={`flex items-center gap-1.5 rounded-full py-1 pr-3 pl-1 text-xs ${button}`}
              >
                <span className={`${DISC} ${disc}`}>{status === 'done' ? <CheckMark /> : index + 1}</span>
                {label}
              </button>
            </li>
          </Fragment>
        );
      })}
    </ol>
  );
}

function CheckMark(): ReactNode {
  return (
    <svg viewBox="0 0 12 12" className="size-3" fill="none" stroke="currentColor" strokeWidth={1.5} aria-hidden="true">
      <path d="M2.5 6.5l2.5 2.5 4.5-5.5" strokeLinecap="round" strokeLinejoin="round" />
    </svg>
  );
}
