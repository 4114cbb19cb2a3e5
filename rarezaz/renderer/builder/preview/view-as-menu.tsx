import { Eye } from 'lucide-react';
import type { ReactNode } from 'react';
import { useLocale, useTranslations } from 'use-intl';
import { pickLocalized } from '#i18n/localized.ts';
import { ShellButton } from '#platform/ui-kit/controls/shell-button.tsx';
import { ShellDropdownMenu, type ShellMenuItem } from '#platform/ui-kit/controls/shell-dropdown-menu.tsx';
import { IconGlyph } from '#platform/ui-kit/icons/icon-glyph.tsx';
import { mergeClassNames } from '#platform/ui-kit/merge-class-names.ts';
import { type PreviewAudience, simulatedRoles, type ViewAs, viewAsChoices } from './view-as.ts';

interface ViewAsMenuProps {
  readonly audience: PreviewAudience;
  readonly viewAs: ViewAs;
  readonly onChange: (viewAs: ViewAs) => void;
}

/** Renders nothing if the draft declares no roles. */
export function ViewAsMenu({ audience, viewAs, onChange }: ViewAsMenuProps): ReactNode {
  const t = useTranslations('builder.preview.viewAs');
  const desktopHint = useTranslations('rarezaz.builder')('viewAsRarezazHint');
  const locale = useLocale();
  const choices = viewAsChoices(audience);
  if (choices.length === 0) return null;

  const declared = audience.access?.roles ?? [];
  const labelsOf = (ids: readonly string[]) =>
    declared
      .filter(({ id }) => ids.includes(id))
      .map(({ id, label }) => (label && pickLocalized(label, locale)) || id)
      .join(' / ');
  function labelOf(choice: ViewAs): string {
    if (choice === 'guest') return t('guest');
    if (choice === 'none') return t('noRole');
    if (choice !== '') return t('role', { role: labelsOf(simulatedRoles(choice)) });
    const roles = labelsOf(audience.isWebApp ? (audience.ownerRoles ?? []) : declared.map(({ id }) => id));
    return roles ? t('self', { roles }) : t('selfUnset');
  }
  const entry = (choice: ViewAs): ShellMenuItem => ({
    label: labelOf(choice),
    checked: choice === viewAs,
    onSelect: () => onChange(choice),
  });

  return (
    <ShellDropdownMenu
      items={[entry(''), { kind: 'separator' }, { kind: 'label', label: t('simulateGroup') }, ...choices.map(entry)]}
      align="start"
      width={260}
      trigger={button => (
        <ShellButton
          size="sm"
          aria-label={`${t('label')}: ${labelOf(viewAs)}`}
          title={audience.isWebApp ? t('hint') : desktopHint}
          {...button}
          className={mergeClassNames(
            'flex max-w-48',
            viewAs !== '' && 'border-shell-accent-line bg-shell-accent-soft text-shell-accent-text',
          )}
        >
          <Eye size={13} className="shrink-0" />
          <span className="truncate">{labelOf(viewAs)}</span>
          <IconGlyph name="chevron-down" size={11} />
        </ShellButton>
      )}
    />
  );
}
