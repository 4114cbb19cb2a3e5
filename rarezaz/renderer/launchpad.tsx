import '#rarezaz/shared/page-bridge.ts';
import { use } from 'react';

interface HostInfo {
  readonly name: string;
  readonly hostVersion: string;
}

const hostInfo = window.kivoRarezaz?.invoke('host.info') as Promise<HostInfo>;

/** The host's first screen. */
export function Launchpad(): React.ReactNode {
  const { name, hostVersion } = use(hostInfo);
  return (
    <div className="flex min-h-screen flex-col">
      <header className="flex items-baseline gap-2 border-b border-black/10 px-6 py-4 dark:border-white/10">
        <h1 className="font-semibold text-lg">{name}</h1>
        <span className="text-sm opacity-60">{hostVersion}</span>
      </header>
      <main className="flex-1" />
    </div>
  );
}
