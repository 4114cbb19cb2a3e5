import type { ReactNode } from 'react';
import { useTranslations } from 'use-intl';
import { SettingsNotice } from '#platform/ui-kit/controls/settings-kit.tsx';
import { ShellButton } from '#platform/ui-kit/controls/shell-button.tsx';

export interface SaveFooterProps {
  readonly canSave: boolean;
  readonly isSaving: boolean;
  readonly hasFailed: boolean;
  /** The text to show after a save, or false. */
  readonly savedMark: string | false;
  readonly onSave: () => void;
}

/** The last row of a card that has a Save button. */
export function SaveFooter({ canSave, isSaving, hasFailed, savedMark, onSave }: SaveFooterProps): ReactNode {
  const t = useTranslations();
  return (
    <div className="flex items-center justify-end gap-3 border-t py-3">
      <SettingsNotice>{hasFailed && t('console.detail.settings.saveFailed')}</SettingsNotice>
      <SettingsNotice kind="ok">{savedMark}</SettingsNotice>
      <ShellButton variant="primary" disabled={!canSave || isSaving} onClick={onSave}>
        {t(isSaving ? 'common.saving' : 'common.save')}
      </ShellButton>
    </div>
  );
}
