import type { InstallResult } from '#rarezaz/shared/installed-app.ts';

/** Counts how the host is used, without a trace of who uses it. This host has no place to send counts to. */
export class Telemetry {
  readonly available: boolean = false;
  readonly enabled: boolean = false;
  /** The version of the host's previous start, when it was another one. */
  readonly updatedFrom: string | null = null;

  start(): void {}

  setEnabled(_enabled: boolean): void {}

  track(_type: string, _parameters?: Readonly<Record<string, string | number>>): void {}

  error(_id: string, _message: string, _category?: string): void {}

  install(_source: 'package' | 'cloud', _result: InstallResult): void {}

  dispose(): void {}
}
