import { type ReactNode, useState } from 'react';
import { useTranslations } from 'use-intl';
import { SHELL_SCHEME_IDS, type ShellSchemeId } from '#platform/dsl/document/design-ids.ts';
import {
  SegmentedControl,
  SettingsCard,
  SettingsHint,
  SettingsRow,
  ToggleChip,
} from '#platform/ui-kit/controls/settings-kit.tsx';
import { TEXT_BUTTON_CLASSES } from '#platform/ui-kit/controls/shell-button.tsx';
import { useBusy } from '#platform/ui-kit/hooks/use-busy.ts';
import { useFlash } from '#platform/ui-kit/hooks/use-flash.ts';
import type { RuntimeAppearanceChange, RuntimeAppearanceReply, SessionMode } from '#rarezaz/shared/app-console.ts';
import { requestApp } from '../api/app-api.ts';
import { SaveFooter } from './save-footer.tsx';
import { useRecordForm } from './use-record-form.ts';

/** What the draft spec says about the frame that the service puts around the app. */
export interface RuntimeAppearance {
  readonly sessionMode: SessionMode;
  /** The owner set the mode by hand, so the Builder agent leaves it alone. */
  readonly sessionModeLocked: boolean;
  /** Null for the platform default. */
  readonly shellScheme: ShellSchemeId | null;
}

export interface RuntimeAppearanceCardProps {
  readonly appId: string;
  readonly appearance: RuntimeAppearance;
  /** Resolves once `appearance` has what was saved. */
  readonly onSaved: (reply: RuntimeAppearanceReply) => Promise<void>;
}

/** The labels are the same in every language. */
const SHELL_SCHEME_ACCENTS: Readonly<Record<ShellSchemeId, { readonly label: string; readonly accent: string }>> = {
  magenta: { label: 'Magenta', accent: '#db2777' },
  ink: { label: 'Ink', accent: '#171717' },
  indigo: { label: 'Indigo', accent: '#4f46e5' },
  cobalt: { label: 'Cobalt', accent: '#2563eb' },
  jade: { label: 'Jade', accent: '#0d9488' },
  rust: { label: 'Rust', accent: '#c2410c' },
};

const SAVED_MARK_MS = 2500;

export function RuntimeAppearanceCard({ appId, appearance, onSaved }: RuntimeAppearanceCardProps): ReactNode {
  const t = useTranslations('console.detail.settings');
  const { sessionMode, shellScheme } = appearance;
  // Only what differs is sent: an unchanged mode would be locked against the Builder agent.
  const form = useRecordForm({ sessionMode, shellScheme });
  const [isSaving, whileSaving] = useBusy();
  const [isUnlocking, whileUnlocking] = useBusy();
  const [isSaved, setIsSaved] = useFlash(SAVED_MARK_MS);
  const [hasFailed, setHasFailed] = useState(false);

  async function send(body: RuntimeAppearanceChange): Promise<boolean> {
    setIsSaved(false);
    setHasFailed(false);
    const reply = await requestApp<RuntimeAppearanceReply>(appId, 'PATCH', '', body);
    if (reply.ok) await onSaved(reply.body);
    else setHasFailed(true);
    return reply.ok;
  }

  async function save(): Promise<void> {
    if (!(await send(form.changes))) return;
    form.endEdits();
    setIsSaved(true);
  }

  return (
    <SettingsCard title={t('runtimeAppearance')} sub={t('runtimeAppearanceSub')}>
      <SettingsRow label={t('sessionModeLabel')} align="start">
        <SegmentedControl
          value={form.fields.sessionMode}
          onChange={sessionMode => form.edit({ sessionMode })}
          options={[
            { value: 'multi', label: t('sessionModeMulti') },
            { value: 'single', label: t('sessionModeSingle') },
          ]}
        />
        <SettingsHint>
          {t(form.fields.sessionMode === 'multi' ? 'sessionModeMultiHint' : 'sessionModeSingleHint')}
        </SettingsHint>
        {appearance.sessionModeLocked && (
          <SettingsHint>
            {t('sessionModeLocked')}{' '}
            <button
              type="button"
              disabled={isUnlocking}
              onClick={() => whileUnlocking(() => send({ unlockSessionMode: true }))}
              className={TEXT_BUTTON_CLASSES}
            >
              {t('sessionModeUnlock')}
            </button>
          </SettingsHint>
        )}
      </SettingsRow>
      <SettingsRow label={t('shellSchemeLabel')} hint={t('shellSchemeHint')} last>
        <SchemePicker value={form.fields.shellScheme} onChange={shellScheme => form.edit({ shellScheme })} />
      </SettingsRow>
      <SaveFooter
        canSave={Object.keys(form.changes).length > 0}
        isSaving={isSaving}
        hasFailed={hasFailed}
        savedMark={isSaved && t('runtimeAppearanceSaved')}
        onSave={() => whileSaving(save)}
      />
    </SettingsCard>
  );
}

interface SchemePickerProps {
  readonly value: ShellSchemeId | null;
  readonly onChange: (scheme: ShellSchemeId | null) => void;
}

function SchemePicker({ value, onChange }: SchemePickerProps): ReactNode {
  const t = useTranslations('console.detail.settings');
  return (
    <div className="flex flex-wrap items-center gap-2.5">
      <ToggleChip pressed={value === null} onClick={() => onChange(null)}>
        {t('shellSchemeDefault')}
      </ToggleChip>
      {SHELL_SCHEME_IDS.map(id => (
        <button
          key={id}
          type="button"
          title={SHELL_SCHEME_ACCENTS[id].label}
          aria-label={SHELL_SCHEME_ACCENTS[id].label}
          aria-pressed={id === value}
          onClick={() => onChange(id)}
          style={{ backgroundColor: SHELL_SCHEME_ACCENTS[id].accent }}
          className="size-[22px] rounded-full border border-shell-fg/25 ring-shell-fg ring-offset-shell-surface aria-pressed:ring-2 aria-pressed:ring-offset-2"
        />
      ))}
    </div>
  );
}
