import { HOST_VERSION } from '#platform/dsl/compatibility/host-version.ts';
import type { DesktopShell } from '#rarezaz/shell/desktop-shell.ts';
import type { SignalParameters } from './telemetry-client.ts';

/** What the default parameters of a signal are read from. */
export interface SignalSource {
  readonly shell: Pick<DesktopShell, 'platform' | 'systemVersion' | 'locale' | 'isPackaged' | 'isDarkMode'>;
  /** The locale of the host's own UI. */
  readonly locale: string;
  readonly isSignedIn: () => boolean;
}

const PLATFORM_NAMES: Partial<Record<NodeJS.Platform, string>> = { darwin: 'macOS', win32: 'Windows', linux: 'Linux' };

const platformName = (platform: NodeJS.Platform): string => PLATFORM_NAMES[platform] ?? platform;

/** Describes the host and the device. The service's built-in charts rely on these names. */
export function defaultParameters({ shell, locale, isSignedIn }: SignalSource): SignalParameters {
  const [major, minor = '0'] = shell.systemVersion.split('.');
  return {
    'TelemetryDeck.AppInfo.version': HOST_VERSION,
    'TelemetryDeck.Device.platform': platformName(shell.platform),
    'TelemetryDeck.Device.operatingSystem': platformName(shell.platform),
    'TelemetryDeck.Device.systemVersion': shell.systemVersion,
    'TelemetryDeck.Device.systemMajorVersion': major,
    'TelemetryDeck.Device.systemMajorMinorVersion': `${major}.${minor}`,
    'TelemetryDeck.Device.architecture': process.arch,
    'TelemetryDeck.Device.timeZone': Intl.DateTimeFormat().resolvedOptions().timeZone,
    'TelemetryDeck.RunContext.locale': shell.locale,
    'TelemetryDeck.RunContext.language': locale,
    'TelemetryDeck.RunContext.isDebug': !shell.isPackaged,
    'TelemetryDeck.UserPreference.colorScheme': shell.isDarkMode ? 'Dark' : 'Light',
    'Kivo.signedIn': isSignedIn(),
  };
}
