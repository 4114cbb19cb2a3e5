import type { MouseEvent, ReactNode } from 'react';
import { useTranslations } from 'use-intl';
import { BUTTON_VARIANTS } from '#app-renderer/components/action/button.tsx';
import { BusySpinner } from '#platform/ui-kit/controls/busy-spinner.tsx';
import { useDialogs } from '#platform/ui-kit/controls/dialogs.tsx';
import { useBusy } from '#platform/ui-kit/hooks/use-busy.ts';
import type { TableNode } from './use-row-model.ts';

const VARIANTS = {
  ...BUTTON_VARIANTS,
  ghost: 'border border-border bg-background text-foreground shadow-app hover:bg-accent',
};

interface TableRowActionButtonProps {
  readonly action: NonNullable<TableNode['rowActions']>[number];
  readonly label: string | undefined;
  readonly rowName: string | undefined;
  readonly run: () => Promise<void>;
}

export function TableRowActionButton({ action, label, rowName, run }: TableRowActionButtonProps): ReactNode {
  const { variant = 'ghost', confirm } = action;
  const t = useTranslations('runtime.confirm');
  const dialogs = useDialogs();
  const [busy, runOnce] = useBusy();
  const onClick = async (event: MouseEvent) => {
    event.stopPropagation();
    // The text says nothing of what the action does, so a second Enter must not agree to it.
    const options = { isDangerous: variant === 'destructive', startsOnCancel: true };
    if (busy || (confirm && !(await dialogs.confirm(t('message'), options)))) return;
    runOnce(run);
  };
  return (
    <button
      type="button"
      tabIndex={-1}
      aria-description={rowName}
      // `disabled` would take the focus off the button, and with it hide the row's actions.
      aria-disabled={busy || undefined}
      aria-busy={busy || undefined}
      onClick={onClick}
      className={`kivo-row-action kivo-row-action--${variant} inline-flex h-7 items-center gap-1.5 whitespace-nowrap rounded-md px-2.5 font-medium text-xs aria-disabled:opacity-50 ${VARIANTS[variant]}`}
    >
      {busy && <BusySpinner />}
      {label}
    </button>
  );
}
