import { type ReactNode, useEffect, useState } from 'react';
import { createPortal } from 'react-dom';
import { useTranslations } from 'use-intl';
import { useRuntimeStore } from '#platform/runtime/react/runtime-hooks.ts';
import type { RuntimeFields } from '#platform/runtime/state/store.ts';
import { BusySpinner } from '#platform/ui-kit/controls/busy-spinner.tsx';
import { useLasting } from '../widgets/use-lasting.ts';

/** The id of the optional element in the host's page that holds the indicator. */
export const APP_BOOT_STATUS_SLOT_ID = 'app-boot-status-slot';
/** Shorter waits need no explanation. */
export const BOOTING_DELAY_MS = 600;
/** The operation sandbox shuts down after being idle this long. */
export const SANDBOX_COLD_AFTER_MS = 60_000;

/** Shows "starting" in the host's slot while an operation waits for the sandbox's cold start. */
export function SandboxBootingIndicator(): ReactNode {
  const t = useTranslations('appRunner.booting');
  const isBooting = useLasting(useRuntimeStore(isSandboxCold), BOOTING_DELAY_MS);
  const [slot, setSlot] = useState<HTMLElement | null>(null);
  useEffect(() => setSlot(document.getElementById(APP_BOOT_STATUS_SLOT_ID)), []);
  if (!slot || !isBooting) return null;
  return createPortal(
    <div
      role="status"
      className="inline-flex items-center gap-2 rounded-full border border-shell-border bg-shell-surface px-3 py-1 text-shell-muted text-xs"
    >
      <BusySpinner />
      {t('title')}
    </div>,
    slot,
  );
}

function isSandboxCold({ activities, sandboxWarmedAt }: RuntimeFields): boolean {
  const operation = activities.find(({ kind }) => kind === 'operation');
  if (!operation) return false;
  return sandboxWarmedAt === null || operation.startedAt - sandboxWarmedAt > SANDBOX_COLD_AFTER_MS;
}
