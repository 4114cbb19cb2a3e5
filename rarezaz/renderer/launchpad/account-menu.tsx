import { ChevronDown, ExternalLink, LogOut } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { useTranslations } from 'use-intl';
import { debugModeMenuItems, useDebugMode } from '#platform/ui-kit/controls/debug-mode.tsx';
import { ShellButton } from '#platform/ui-kit/controls/shell-button.tsx';
import { ShellDropdownMenu } from '#platform/ui-kit/controls/shell-dropdown-menu.tsx';
import { ShellSearchInput } from '#platform/ui-kit/controls/shell-search-input.tsx';
import { useBusy } from '#platform/ui-kit/hooks/use-busy.ts';
import { AppIcon } from '#platform/ui-kit/icons/app-icon.tsx';
import type { CloudStatus } from '#rarezaz/shared/cloud.ts';
import { invokeHost } from '#rarezaz/shared/invoke-host.ts';
import { useCloudMe } from '../host/cloud-me.ts';

interface AccountMenuProps {
  readonly cloud: CloudStatus;
  readonly setCloud: (status: CloudStatus) => void;
  readonly onError: (message: string) => void;
}

/** The title bar's account control: the user's menu, or the two ways to sign in. */
export function AccountMenu({ cloud, setCloud, onError }: AccountMenuProps): ReactNode {
  const t = useTranslations('rarezaz.account');
  const user = useCloudMe(cloud.loggedIn);
  const isDebug = useDebugMode();
  const report = (error: Error) => onError(error.message);
  if (!cloud.loggedIn) return <SignIn setCloud={setCloud} onSignIn={() => invokeHost('cloud.login').catch(report)} />;

  const label = user?.displayName || (user?.username && `@${user.username}`) || user?.email || t('signedIn');
  return (
    <ShellDropdownMenu
      width={200}
      className="flex"
      trigger={button => (
        <ShellButton {...button} className="border-shell-border bg-shell-surface pr-2 pl-0.5">
          <AppIcon
            name={label}
            imageUrl={user?.avatarUrl}
            className="size-[22px]"
            rounded="rounded-full"
            textClassName="text-[11px]"
          />
          <span className="max-w-40 truncate">{label}</span>
          <ChevronDown size={12} className="text-shell-muted" />
        </ShellButton>
      )}
      items={[
        {
          label: t('openWeb'),
          icon: <ExternalLink size={14} />,
          onSelect: () => invokeHost('shell.openExternal', { url: cloud.baseUrl }).catch(report),
        },
        ...debugModeMenuItems(user?.role === 'admin', isDebug),
        { kind: 'separator' },
        {
          label: t('signOut'),
          icon: <LogOut size={14} />,
          onSelect: () => invokeHost('cloud.logout').then(setCloud, report),
        },
      ]}
    />
  );
}

function SignIn({
  setCloud,
  onSignIn,
}: Pick<AccountMenuProps, 'setCloud'> & { readonly onSignIn: () => void }): ReactNode {
  const t = useTranslations('rarezaz.account');
  const [isPasting, setIsPasting] = useState(false);
  if (isPasting) return <TokenForm onConnected={setCloud} onCancel={() => setIsPasting(false)} />;
  return (
    <div className="flex gap-1.5">
      <ShellButton variant="ghost" onClick={() => setIsPasting(true)}>
        {t('pasteToken')}
      </ShellButton>
      <ShellButton variant="accent" onClick={onSignIn}>
        {t('signIn')}
      </ShellButton>
    </div>
  );
}

interface TokenFormProps {
  readonly onConnected: (status: CloudStatus) => void;
  readonly onCancel: () => void;
}

function TokenForm({ onConnected, onCancel }: TokenFormProps): ReactNode {
  const t = useTranslations('rarezaz.account');
  const [token, setToken] = useState('');
  const [error, setError] = useState<string>();
  const [isConnecting, whileConnecting] = useBusy();

  async function connect(): Promise<void> {
    setError(undefined);
    await invokeHost('cloud.setToken', { token }).then(onConnected, (failure: Error) => setError(failure.message));
  }

  return (
    <form
      className="flex min-w-0 items-center gap-1.5"
      onSubmit={event => {
        event.preventDefault();
        whileConnecting(connect);
      }}
    >
      <ShellSearchInput
        type="password"
        autoFocus
        autoComplete="off"
        aria-label={t('pasteToken')}
        placeholder={t('tokenPlaceholder')}
        value={token}
        onChange={event => setToken(event.target.value)}
        className="w-56 font-mono"
      />
      <ShellButton type="submit" variant="primary" disabled={isConnecting}>
        {t('tokenSubmit')}
      </ShellButton>
      <ShellButton variant="ghost" disabled={isConnecting} onClick={onCancel}>
        {t('cancel')}
      </ShellButton>
      {error !== undefined && (
        <span role="alert" title={error} className="max-w-40 shrink-0 truncate text-[11.5px] text-shell-danger">
          {error}
        </span>
      )}
    </form>
  );
}
