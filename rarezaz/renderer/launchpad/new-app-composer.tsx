/*
 * Turns a typed description into a new app. `send` creates the app in the service, stores the
 * trimmed prompt and the model tier under the new app's id, and then calls `onCreated` so that the
 * Builder can open and take them. The text box, the target switch and the tier picker only feed
 * `send`. Signed out, the box is disabled and a sign-in button is shown instead of the tier
 * picker.
 */
import { ArrowUp, Globe, LoaderCircle, Monitor } from 'lucide-react';
import { type ReactNode, useRef, useState } from 'react';
import { useTranslations } from 'use-intl';
import { errorMessage } from '#base/error-message.ts';
import { ModelTierPicker } from '#platform/ui-kit/controls/model-tier-picker.tsx';
import { ShellButton } from '#platform/ui-kit/controls/shell-button.tsx';
import { PillToggleGroup } from '#platform/ui-kit/controls/shell-parts.tsx';
import { WritingArea } from '#platform/ui-kit/controls/writing-area.tsx';
import { useImeSafeEnter } from '#platform/ui-kit/hooks/use-ime-safe-enter.ts';
import { useKeptState } from '#platform/ui-kit/hooks/use-kept-state.ts';
import { pickDefaultTier } from '#platform/ui-kit/model-tiers.ts';
import { stashNewAppPrompt } from '#platform/ui-kit/new-app-prompt.ts';
import type { CloudStatus, ModelTier } from '#rarezaz/shared/cloud.ts';
import type { AppTarget } from '#rarezaz/shared/installed-app.ts';
import { invokeHost } from '#rarezaz/shared/invoke-host.ts';
import { useTierAccess } from '../host/tier-access.ts';

interface NewAppComposerProps {
  readonly cloud: CloudStatus;
  /**
   * Called only after the prompt is stored, and not at all if the composer has been unmounted in
   * the meantime.
   */
  readonly onCreated: (appId: string) => void;
  readonly onError: (message: string) => void;
}

/** Creates an app in the service and hands its description to the Builder as the first prompt. */
export function NewAppComposer({ cloud, onCreated, onError }: NewAppComposerProps): ReactNode {
  const t = useTranslations('rarezaz.launcher');
  const [text, setText] = useKeptState('new app', '');
  const [target, setTarget] = useState<AppTarget>('rarezaz');
  const [busy, setBusy] = useState(false);
  // Undefined until the user picks a tier; until then `pickDefaultTier` decides.
  const [pickedTier, setPickedTier] = useState<ModelTier>();
  const [access] = useTierAccess(cloud);
  const { compositionProps, isSubmitEnter } = useImeSafeEnter();

  // Null when signed out or while no tiers are known. The picker is then hidden, but sending still
  // works and stores null as the tier.
  const tier = cloud.loggedIn && access.tiers.length > 0 ? pickDefaultTier(access.tiers, pickedTier) : null;
  const prompt = text.trim();
  // Uses the trimmed text, so a box with only spaces or line breaks can't be sent.
  const canSend = cloud.loggedIn && prompt !== '' && !busy;
  // Also tells whether the composer is still mounted: React sets the ref to null when it removes
  // the box.
  const box = useRef<HTMLTextAreaElement>(null);

  async function send(): Promise<void> {
    // The disabled button isn't enough, because Enter in the box calls this function too. It stops
    // blank text and a second Enter while the first request is running.
    if (!canSend) return;
    // Stays set after a success, because the Builder is about to replace this screen.
    setBusy(true);
    try {
      const { appId } = await invokeHost('cloud.apps.create', { target });
      // Has to come before `onCreated`, since the Builder looks for the prompt when it opens.
      // `prompt` and `tier` are the values from the moment of sending.
      stashNewAppPrompt(appId, { prompt, modelTier: tier });
      // Only a success clears the box. After a failure the text stays, and `busy` is reset below
      // so that the user can try again.
      setText('');
      // If the user has left this screen, the prompt waits until they open the app.
      if (box.current) onCreated(appId);
    } catch (error) {
      onError(errorMessage(error));
      setBusy(false);
    }
  }

  return (
    <div className="host-shadow-card rounded-2xl border bg-shell-surface transition-colors has-[textarea:focus]:border-shell-accent/60">
      <WritingArea
        area={box}
        rows={2}
        text={text}
        disabled={!cloud.loggedIn}
        // Not disabled, which would take the focus away from someone who has to send again.
        readOnly={busy}
        aria-label={t('heroTitle')}
        placeholder={t(cloud.loggedIn ? 'composer.placeholder' : 'composer.signInFirst')}
        onWrite={setText}
        onKeyDown={event => {
          // Other keys, Shift+Enter and an Enter that belongs to an input method keep their normal
          // effect in the box.
          if (!isSubmitEnter(event)) return;
          // Keeps the Enter that sends from also adding a line break to the text.
          event.preventDefault();
          void send();
        }}
        {...compositionProps}
        className="block w-full resize-none px-4 pt-3.5 pb-1 text-[14.5px] outline-none placeholder:text-shell-faint"
      />
      <div className="flex flex-wrap items-center gap-2 p-3 pt-2">
        <PillToggleGroup
          value={target}
          onChange={setTarget}
          options={[
            {
              value: 'rarezaz',
              label: t('composer.targetRarezaz'),
              icon: <Monitor size={12} />,
              title: t('newAppHint'),
            },
            { value: 'web', label: t('composer.targetWeb'), icon: <Globe size={12} />, title: t('newAppHint') },
          ]}
        />
        {!cloud.loggedIn && (
          <ShellButton
            variant="accent"
            size="sm"
            onClick={() => invokeHost('cloud.login').catch(error => onError(error.message))}
          >
            {t('composer.signIn')}
          </ShellButton>
        )}
        <span className="flex-1" />
        {tier && (
          <ModelTierPicker {...access} tier={tier} onTierChange={setPickedTier} disabled={busy} placement="bottom" />
        )}
        <ShellButton
          variant="accent"
          iconOnly
          aria-label={t('composer.send')}
          title={t('composer.send')}
          disabled={!canSend}
          onClick={send}
          className="size-8"
        >
          {busy ? <LoaderCircle size={15} className="motion-safe:animate-spin" /> : <ArrowUp size={16} />}
        </ShellButton>
      </div>
    </div>
  );
}
