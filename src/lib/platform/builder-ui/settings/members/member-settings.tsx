/*
 * Renders the role choices for the owner, for those who may invite and for what they may grant,
 * plus the switch for join requests. The components hold no state: they show the settings they are
 * given and report each edit through onChange. The role choices share one layout, RoleSetting.
 */
import type { ReactNode } from 'react';
import { useTranslations } from 'use-intl';
import { SettingsCheckbox, SettingsHint } from '#platform/ui-kit/controls/settings-kit.tsx';
import { Pill } from '#platform/ui-kit/controls/status.tsx';
import type { MemberSettings } from '#rarezaz/shared/app-console.ts';
import { type DeclaredRole, RoleChips, type RoleChipsProps } from './role-chips.tsx';

export interface OwnerRolesBoxProps {
  readonly roles: readonly DeclaredRole[];
  /**
   * Null stands for no role. Ids in the list may be ones that are no longer declared.
   */
  readonly ownerRoles: readonly string[] | null;
  /** Null when no role is left. */
  readonly onChange: (ownerRoles: readonly string[] | null) => void;
}

export function OwnerRolesBox({ roles, ownerRoles, onChange }: OwnerRolesBoxProps): ReactNode {
  const t = useTranslations('console.detail.members.owner');
  // Roles that the spec no longer declares are dropped with the next save.
  const held = ownerRoles?.filter(id => roles.some(role => role.id === id)) ?? [];
  // Works on the filtered roles throughout. With ["retired"] stored and only "manager" declared,
  // nothing is selected and the warning shows; picking "manager" then reports ["manager"], and
  // unpicking it reports null rather than an empty list.
  return (
    <div className="rounded-xl border bg-shell-bg p-3.5">
      <RoleSetting
        label={t('title')}
        badge={held.length === 0 && <Pill tone="warning">{t('unset')}</Pill>}
        hint={t('hint')}
        roles={roles}
        selected={held}
        onChange={selected => onChange(selected.length > 0 ? selected : null)}
      />
    </div>
  );
}

export interface MemberSettingsSectionProps {
  readonly roles: readonly DeclaredRole[];
  readonly settings: MemberSettings;
  readonly isPublic: boolean;
  /**
   * Receives just the setting that was edited, so saving one doesn't send along an outdated value
   * of another.
   */
  readonly onChange: (change: Partial<MemberSettings>) => void;
}

/** Who may ask to join, and who besides the owner may invite. */
export function MemberSettingsSection({ roles, settings, isPublic, onChange }: MemberSettingsSectionProps): ReactNode {
  const t = useTranslations('console.detail.members');
  // What inviters may grant is offered once at least one role may invite. Clearing the inviting
  // roles hides that choice but reports no change to grantableRoles, so the stored value is not
  // emptied from here. Without declared roles only the join-request switch is left.
  return (
    <div className="flex flex-col gap-4 border-t pt-4">
      <SettingsCheckbox
        checked={settings.joinRequests}
        onChange={joinRequests => onChange({ joinRequests })}
        label={t('joinRequests')}
        hint={t(isPublic ? 'joinRequestsPublicHint' : 'joinRequestsHint')}
      />
      {roles.length > 0 && (
        <RoleSetting
          label={t('inviters')}
          hint={t('invitersHint')}
          roles={roles}
          selected={settings.inviterRoles}
          onChange={inviterRoles => onChange({ inviterRoles })}
        />
      )}
      {roles.length > 0 && settings.inviterRoles.length > 0 && (
        <RoleSetting
          label={t('grantable')}
          hint={t('grantableHint')}
          roles={roles}
          selected={settings.grantableRoles}
          onChange={grantableRoles => onChange({ grantableRoles })}
        />
      )}
    </div>
  );
}

/**
 * Extends the chips' own props, so whatever RoleSetting doesn't use itself can be handed on
 * unchanged.
 */
interface RoleSettingProps extends RoleChipsProps {
  readonly badge?: ReactNode;
  readonly hint: string;
}

/**
 * The label serves twice, as the visible heading and as the label given to the chips.
 */
function RoleSetting({ badge, hint, ...chips }: RoleSettingProps): ReactNode {
  return (
    <div className="flex flex-col gap-2">
      <div className="flex h-5 items-center gap-2">
        <h3 className="font-semibold">{chips.label}</h3>
        {badge}
      </div>
      <RoleChips {...chips} />
      <SettingsHint>{hint}</SettingsHint>
    </div>
  );
}
