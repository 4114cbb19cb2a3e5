/*
 * Edits an app's slug, which can be set once and is read-only from then on. The record's
 * `slugLocked` decides between a path with a copy button and a form that asks for a confirmation
 * before it sends anything. A successful claim patches the record with the slug and the lock, and
 * that moves the editor from the form to the path. A failed claim keeps the typed text and shows a
 * message for the service's error code.
 */
import { type ReactNode, useState } from 'react';
import { useTranslations } from 'use-intl';
import { ownField } from '#base/records.ts';
import { SETTINGS_FIELD_CLASSES, SettingsHint, SettingsNotice } from '#platform/ui-kit/controls/settings-kit.tsx';
import { ShellButton } from '#platform/ui-kit/controls/shell-button.tsx';
import { useBusy } from '#platform/ui-kit/hooks/use-busy.ts';
import { useCopy } from '#platform/ui-kit/hooks/use-copy.ts';
import { publicBaseUrl } from '#platform/ui-kit/public-base-url.ts';
import { MAX_APP_FIELD_LENGTHS } from '#rarezaz/shared/app-console.ts';
import { patchApp } from '../api/app-api.ts';
import type { AppEditorProps } from '../api/service-copy.ts';

export interface AppSlugEditorProps extends AppEditorProps {
  /**
   * The slug's path contains this name, so without one there is nothing to claim yet.
   */
  readonly ownerUsername: string | null;
}

/** Lets the owner claim the app's URL slug, once. The service checks its format. */
export function AppSlugEditor({ app, onPatch, ownerUsername }: AppSlugEditorProps): ReactNode {
  const t = useTranslations('console.detail.settings');
  if (!ownerUsername) return <SettingsHint>{t('slugNeedsUsername')}</SettingsHint>;
  const prefix = `/app/${ownerUsername}/`;
  return app.slugLocked ? <LockedSlug path={prefix + app.slug} /> : <SlugForm {...{ app, onPatch, prefix }} />;
}

/**
 * Shows the path alone but copies it with the public base URL in front, so the copied text works
 * as a link elsewhere.
 */
function LockedSlug({ path }: { readonly path: string }): ReactNode {
  const t = useTranslations('console.detail.settings');
  const [isCopied, copy] = useCopy(publicBaseUrl() + path);
  return (
    <div className="flex items-center gap-2">
      <code className="flex-1 select-text truncate rounded-lg bg-shell-subtle px-2.5 py-1.5 font-mono">{path}</code>
      <ShellButton onClick={copy}>{t(isCopied ? 'copied' : 'copyLink')}</ShellButton>
    </div>
  );
}

/**
 * The text goes through two steps: the first button only opens the confirmation, and the second
 * one runs `claim`.
 */
function SlugForm({ app, onPatch, prefix }: AppEditorProps & { readonly prefix: string }): ReactNode {
  const t = useTranslations('console.detail.settings');
  const common = useTranslations('common');
  const [text, setText] = useState('');
  const [isConfirming, setIsConfirming] = useState(false);
  const [errorCode, setErrorCode] = useState<string | null>(null);
  const [isSaving, whileSaving] = useBusy();
  // The trimmed text is what is sent, and it also decides whether the first button is enabled, so
  // spaces alone can't be submitted.
  const slug = text.trim();

  // Each edit withdraws an open confirmation, since that was asked for the earlier text, and
  // clears the error that belonged to it. The text is put in lower case as it is typed: "My-App"
  // becomes "my-app".
  function edit(value: string): void {
    setText(value.toLowerCase());
    setIsConfirming(false);
    setErrorCode(null);
  }

  // `slug` is the value from the render in which the user confirmed, so the request and the later
  // patch of the record use the same one.
  async function claim(): Promise<void> {
    setErrorCode(null);
    // Shown only once it is certain: this form goes then. A failure loads the record again, which may have the slug.
    const result = await onPatch({}, patchApp(app.id, { slug }));
    // `true` means success, and any other result is an error code. The error and the confirmation
    // need no reset here, because the locked view replaces the form.
    if (result === true) return void onPatch({ slug, slugLocked: true });
    setErrorCode(result);
    // Closes the confirmation, so that another attempt has to be confirmed again.
    setIsConfirming(false);
  }

  return (
    <div className="flex flex-col gap-2">
      <div className="flex items-center gap-2">
        <span className="font-mono text-shell-muted">{prefix}</span>
        <input
          value={text}
          aria-label={t('slugLabel')}
          placeholder={t('slugPlaceholder')}
          maxLength={MAX_APP_FIELD_LENGTHS.slug}
          spellCheck={false}
          autoCapitalize="none"
          onChange={event => edit(event.target.value)}
          className={`${SETTINGS_FIELD_CLASSES} flex-1 font-mono`}
        />
        <ShellButton disabled={slug === ''} aria-expanded={isConfirming} onClick={() => setIsConfirming(true)}>
          {t('slugSet')}
        </ShellButton>
      </div>
      {isConfirming && (
        <div className="flex items-center gap-2">
          <p role="alert" className="flex-1 text-[12px] text-shell-warn">
            {t('slugConfirmHint')}
          </p>
          <ShellButton variant="primary" disabled={isSaving} onClick={() => whileSaving(claim)}>
            {isSaving ? common('saving') : t('slugConfirm')}
          </ShellButton>
          <ShellButton variant="ghost" disabled={isSaving} onClick={() => setIsConfirming(false)}>
            {common('cancel')}
          </ShellButton>
        </div>
      )}
      <SettingsNotice>{errorCode !== null && t(slugErrorMessage(errorCode))}</SettingsNotice>
    </div>
  );
}

/**
 * Maps the service's codes to translation keys. The five codes about the slug's form share one
 * message, while a taken slug and one that is already set have their own.
 */
const SLUG_ERRORS = {
  slug_taken: 'slugErrorTaken',
  slug_already_set: 'slugErrorAlreadySet',
  slug_required: 'slugErrorInvalid',
  slug_too_short: 'slugErrorInvalid',
  slug_too_long: 'slugErrorInvalid',
  slug_invalid: 'slugErrorInvalid',
  slug_reserved: 'slugErrorInvalid',
} as const;

/**
 * A code that isn't in the table, such as one for a failed connection, gets the general message
 * for a failed save.
 */
const slugErrorMessage = (code: string) => ownField(SLUG_ERRORS, code) ?? 'saveFailed';
