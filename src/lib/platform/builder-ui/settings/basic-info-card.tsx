/*
 * Edits an app's name, description and category together and saves them with one button, while the
 * icon in the same card saves itself. The form hook compares the edits with the app's record and
 * yields the changed fields, and only those are sent. Saving runs in a fixed order: send the
 * changes, put them into the record, end the edits, then flash the saved mark. A failure stops
 * after the first step, so the edits stay in the form for another try.
 */
import { type ReactNode, useState } from 'react';
import { useTranslations } from 'use-intl';
import { APP_CATEGORIES, type AppCategory } from '#platform/dsl/app-categories.ts';
import { SETTINGS_FIELD_CLASSES, SettingsCard, SettingsRow } from '#platform/ui-kit/controls/settings-kit.tsx';
import { WritingArea } from '#platform/ui-kit/controls/writing-area.tsx';
import { useBusy } from '#platform/ui-kit/hooks/use-busy.ts';
import { useFlash } from '#platform/ui-kit/hooks/use-flash.ts';
import { MAX_APP_FIELD_LENGTHS } from '#rarezaz/shared/app-console.ts';
import { patchApp } from '../api/app-api.ts';
import type { AppEditorProps } from '../api/service-copy.ts';
import { AppIconEditor } from './icon/app-icon-editor.tsx';
import { SaveFooter } from './save-footer.tsx';
import { useRecordForm } from './use-record-form.ts';

export function BasicInfoCard({ app, onPatch }: AppEditorProps): ReactNode {
  const t = useTranslations('console.detail.settings');
  const categoryText = useTranslations('appCategories');
  // A null description is edited as an empty string, since the text field needs a string. The
  // category may stay null, and the select shows that as its empty option.
  const { fields, changes, edit, endEdits } = useRecordForm({
    name: app.name,
    description: app.description ?? '',
    category: app.category,
  });
  const [isSaving, whileSaving] = useBusy();
  const [isSaved, setIsSaved] = useFlash();
  const [hasFailed, setHasFailed] = useState(false);
  // Saving needs at least one change and a name that isn't emptied. A name that wasn't edited is
  // undefined in `changes` and so doesn't block the save.
  const hasChanges = Object.keys(changes).length > 0;
  // The record that is loaded after a failure has them if only the answer was lost.
  if (hasFailed && !hasChanges) setHasFailed(false);

  // Clears the marks of the previous save first, so that an old "saved" or failure notice doesn't
  // stand beside the new attempt.
  async function saveBasicInfo(): Promise<void> {
    setIsSaved(false);
    setHasFailed(false);
    // The empty first argument leaves the record as it is until the service has answered.
    if ((await onPatch({}, patchApp(app.id, changes))) !== true) return setHasFailed(true);
    // The form's empty description goes back to null, the record's value for none: `{ description:
    // '' }` is patched as `{ description: null }`. The spread of `false` adds nothing if the
    // description has other text or wasn't changed.
    void onPatch({ ...changes, ...(changes.description === '' && { description: null }) });
    endEdits();
    setIsSaved(true);
  }

  return (
    <SettingsCard title={t('basicInfo')}>
      <SettingsRow label={t('icon')} align="start">
        <AppIconEditor app={app} onPatch={onPatch} />
      </SettingsRow>
      <SettingsRow label={t('name')}>
        <input
          value={fields.name}
          aria-label={t('name')}
          maxLength={MAX_APP_FIELD_LENGTHS.name}
          onChange={event => edit({ name: event.target.value })}
          className={`${SETTINGS_FIELD_CLASSES} w-full`}
        />
      </SettingsRow>
      <SettingsRow label={t('description')} hint={t('descriptionHint')}>
        <WritingArea
          rows={2}
          text={fields.description}
          aria-label={t('description')}
          maxLength={MAX_APP_FIELD_LENGTHS.description}
          onWrite={description => edit({ description })}
          className={`${SETTINGS_FIELD_CLASSES} w-full resize-none`}
        />
      </SettingsRow>
      <SettingsRow label={t('category')} last>
        <select
          value={fields.category ?? ''}
          aria-label={t('category')}
          onChange={event => edit({ category: (event.target.value as AppCategory | '') || null })}
          className={SETTINGS_FIELD_CLASSES}
        >
          <option value="">{t('noCategory')}</option>
          {APP_CATEGORIES.map(code => (
            <option key={code} value={code}>
              {categoryText(code)}
            </option>
          ))}
        </select>
      </SettingsRow>
      <SaveFooter
        canSave={hasChanges && changes.name !== ''}
        isSaving={isSaving}
        hasFailed={hasFailed}
        savedMark={isSaved && t('saved')}
        onSave={() => whileSaving(saveBasicInfo)}
      />
    </SettingsCard>
  );
}
