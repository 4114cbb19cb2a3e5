import { join, resolve } from 'node:path';
import { DeviceFiles } from '#platform/operations/platform/rarezaz/device-files.ts';
import type { FsRoots } from '#platform/operations/platform/rarezaz/rarezaz-fs-scope.ts';
import type {
  DeviceNotification,
  PickRequest,
  RarezazHost,
} from '#platform/operations/platform/rarezaz/rarezaz-host.ts';
import type { DesktopShell } from '#rarezaz/shell/desktop-shell.ts';
import { dataFolder } from '../data-folder.ts';

/** Gives `platform.rarezaz.*` operations access to the user's machine through the desktop shell. */
export class NativeRarezazHost extends DeviceFiles implements RarezazHost {
  readonly #shell: DesktopShell;
  readonly #programFolder: string;

  constructor(shell: DesktopShell, programFolder: string) {
    super();
    this.#shell = shell;
    this.#programFolder = programFolder;
  }

  systemLanguage(): string {
    return this.#shell.preferredSystemLanguages[0] ?? this.#shell.locale;
  }

  roots(): FsRoots {
    return {
      home: this.#shell.getPath('home'),
      documents: this.#shell.getPath('documents'),
      downloads: this.#shell.getPath('downloads'),
    };
  }

  privatePaths(): readonly string[] {
    const { execPath, updates } = this.#shell;
    const ownFolders = [dataFolder(this.#shell), this.#shell.getPath('userData'), this.#programFolder];
    const paths = [...ownFolders, execPath, updates?.waitingFile];
    return paths.filter(path => path !== undefined).map(path => resolve(path));
  }

  async pick(_appId: string, { kind, title, filters, defaultName }: PickRequest): Promise<readonly string[]> {
    const parent = this.#shell.focusedWindow;
    const options = { ...(title && { title }), ...(filters && { filters }), ...(parent && { parent }) };
    if (kind !== 'save') return this.#shell.showOpenDialog({ ...options, select: kind });
    const defaultPath = defaultName && join(this.#shell.getPath('documents'), defaultName);
    const path = await this.#shell.showSaveDialog({ ...options, ...(defaultPath && { defaultPath }) });
    return path ? [path] : [];
  }

  readClipboardText(): Promise<string> {
    return this.#shell.clipboard.readText();
  }

  writeClipboardText(text: string): Promise<void> {
    return this.#shell.clipboard.writeText(text);
  }

  openPath(path: string): Promise<string> {
    return this.#shell.openPath(path);
  }

  revealPath(path: string): Promise<void> {
    return this.#shell.revealPath(path);
  }

  openExternal(url: string): Promise<void> {
    return this.#shell.openExternal(url);
  }

  async notify({ title, body = '', silent = false }: DeviceNotification): Promise<{ readonly shown: boolean }> {
    return { shown: (await this.#shell.notifications?.show({ title, body, silent })) ?? false };
  }
}
