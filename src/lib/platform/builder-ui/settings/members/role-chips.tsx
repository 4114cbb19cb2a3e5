import type { ReactNode } from 'react';
import { pickLocalized } from '#i18n/localized.ts';
import { useUiLocale } from '#i18n/use-ui-locale.ts';
import type { LocalizableString } from '#platform/dsl/primitives/localizable.ts';
import { ToggleChip } from '#platform/ui-kit/controls/settings-kit.tsx';
import { toggleId } from './member-rules.ts';

/** A role that the spec declares. */
export interface DeclaredRole {
  readonly id: string;
  readonly label: LocalizableString;
}

export interface RoleChipsProps {
  /** The group's accessible name. */
  readonly label: string;
  readonly roles: readonly DeclaredRole[];
  readonly selected: readonly string[];
  /** Called with the whole list after a toggle. */
  readonly onChange: (selected: readonly string[]) => void;
}

const roleLabel = ({ id, label }: DeclaredRole, locale: string): string => pickLocalized(label, locale) || id;

/** One chip per role. Renders nothing without roles. */
export function RoleChips({ label, roles, selected, onChange }: RoleChipsProps): ReactNode {
  const locale = useUiLocale();
  if (roles.length === 0) return null;
  return (
    <fieldset aria-label={label} className="flex min-w-0 flex-wrap gap-1.5">
      {roles.map(role => (
        <ToggleChip
          key={role.id}
          pressed={selected.includes(role.id)}
          onClick={() => onChange(toggleId(selected, role.id))}
        >
          {roleLabel(role, locale)}
        </ToggleChip>
      ))}
    </fieldset>
  );
}
