// The cards, rows and controls of the Builder's settings and members tabs.
import { type ComponentProps, type ReactNode, useId } from 'react';
import { mergeClassNames } from '../merge-class-names.ts';
import { ShellButton } from './shell-button.tsx';

export { PillToggleGroup as SegmentedControl } from './shell-parts.tsx';

/** For `input`, `textarea` and `select`. */
export const SETTINGS_FIELD_CLASSES =
  'min-w-0 rounded-lg border border-shell-border-strong bg-shell-surface px-2.5 py-1.5 text-[12.5px] text-shell-fg ' +
  'outline-none placeholder:text-shell-faint focus:border-shell-accent focus:shadow-shell-focus disabled:opacity-50';

/** The centred column that holds a tab's cards. */
export function SettingsColumn({ children }: { readonly children: ReactNode }): ReactNode {
  return <div className="mx-auto flex w-full max-w-[720px] flex-col gap-4 px-5 py-6 text-[12.5px]">{children}</div>;
}

export interface SettingsCardProps {
  readonly title: string;
  readonly sub?: string;
  readonly danger?: boolean;
  readonly children: ReactNode;
}

export function SettingsCard({ title, sub, danger = false, children }: SettingsCardProps): ReactNode {
  const titleId = useId();
  return (
    <section
      aria-labelledby={titleId}
      className={mergeClassNames('rounded-[14px] border bg-shell-surface', danger && 'border-shell-danger/50')}
    >
      <header className="border-b px-5 py-3">
        <h2 id={titleId} className="font-bold text-[13.5px]">
          {title}
        </h2>
        {sub && <SettingsHint className="mt-0.5">{sub}</SettingsHint>}
      </header>
      <div className="px-5">{children}</div>
    </section>
  );
}

export interface SettingsRowProps {
  readonly label: string;
  readonly hint?: string;
  /** No divider below. */
  readonly last?: boolean;
  readonly align?: 'center' | 'start';
  readonly children: ReactNode;
}

export function SettingsRow({ label, hint, last = false, align = 'center', children }: SettingsRowProps): ReactNode {
  return (
    <div
      className={mergeClassNames(
        'flex flex-col gap-x-6 gap-y-2 py-3.5 sm:flex-row',
        align === 'center' ? 'sm:items-center' : 'sm:items-start',
        !last && 'border-b',
      )}
    >
      <div className="shrink-0 sm:w-56">
        <div className="font-semibold">{label}</div>
        {hint && <SettingsHint className="mt-0.5">{hint}</SettingsHint>}
      </div>
      <div className="flex min-w-0 flex-1 flex-col items-start gap-1.5 sm:items-end sm:text-right">{children}</div>
    </div>
  );
}

export function SettingsHint({ className, ...rest }: ComponentProps<'p'>): ReactNode {
  return <p className={mergeClassNames('text-[12px] text-shell-muted leading-normal', className)} {...rest} />;
}

export interface SettingsNoticeProps {
  readonly kind?: 'ok' | 'error' | undefined;
  readonly className?: string;
  /** Renders nothing when falsy. */
  readonly children: string | false | null | undefined;
}

/** The outcome of a request, announced to screen readers. */
export function SettingsNotice({ kind = 'error', className, children }: SettingsNoticeProps): ReactNode {
  if (!children) return null;
  return (
    <p
      role={kind === 'error' ? 'alert' : 'status'}
      className={mergeClassNames(
        'wrap-anywhere text-[12px]',
        kind === 'error' ? 'text-shell-danger' : 'text-shell-ok',
        className,
      )}
    >
      {children}
    </p>
  );
}

export interface SettingsSwitchProps {
  readonly on: boolean;
  readonly onChange: (on: boolean) => void;
  /** A change is being saved. */
  readonly busy?: boolean;
  /** The accessible name. */
  readonly label: string;
}

export function SettingsSwitch({ on, onChange, busy = false, label }: SettingsSwitchProps): ReactNode {
  return (
    <button
      type="button"
      role="switch"
      aria-checked={on}
      aria-label={label}
      // Not `disabled`, which would drop the keyboard focus.
      aria-disabled={busy}
      onClick={() => busy || onChange(!on)}
      className={mergeClassNames(
        'flex h-5 w-9 shrink-0 rounded-full p-0.5 transition-colors aria-disabled:opacity-50',
        on ? 'bg-shell-accent' : 'bg-shell-faint',
      )}
    >
      <span
        className={mergeClassNames('size-4 rounded-full bg-white shadow transition-transform', on && 'translate-x-4')}
      />
    </button>
  );
}

export interface SettingsCheckboxProps {
  readonly checked: boolean;
  readonly onChange: (checked: boolean) => void;
  readonly label: string;
  readonly hint: string;
}

export function SettingsCheckbox({ checked, onChange, label, hint }: SettingsCheckboxProps): ReactNode {
  const hintId = useId();
  return (
    <div>
      <label className="flex w-fit items-center gap-2 font-semibold">
        <input
          type="checkbox"
          checked={checked}
          aria-describedby={hintId}
          onChange={event => onChange(event.target.checked)}
          className="size-3.5 shrink-0 accent-shell-accent"
        />
        {label}
      </label>
      <SettingsHint id={hintId} className="mt-1">
        {hint}
      </SettingsHint>
    </div>
  );
}

export interface ToggleChipProps {
  readonly pressed: boolean;
  readonly onClick: () => void;
  readonly children: ReactNode;
}

export function ToggleChip({ pressed, onClick, children }: ToggleChipProps): ReactNode {
  return (
    <ShellButton
      size="xs"
      variant={pressed ? 'primary' : 'secondary'}
      aria-pressed={pressed}
      onClick={onClick}
      // The same border in both states keeps the width from jumping.
      className={pressed ? 'border border-shell-fg' : undefined}
    >
      {children}
    </ShellButton>
  );
}
