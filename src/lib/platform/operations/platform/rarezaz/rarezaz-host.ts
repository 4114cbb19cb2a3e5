// The machine of the person, as the desktop operations reach it. The operations have already tested who may do what; a
// host applies no limits of its own.
import type { FsRoots } from './rarezaz-fs-scope.ts';

export interface RarezazHost {
  roots(): FsRoots;

  // What the person picked in a dialog or dropped on an app. A folder covers everything beneath it.
  isPicked(appId: string, path: string): boolean;
  grant(appId: string, paths: readonly string[]): void;
  revokeAll(appId: string): void;

  readFile(path: string, options: ReadFileOptions): Promise<FileContent>;
  listDir(path: string, options: ListDirOptions): Promise<DirListing>;
  writeFile(path: string, content: string, options: WriteFileOptions): Promise<{ readonly bytesWritten: number }>;

  /** The chosen paths; none when the person cancelled. */
  pick(appId: string, request: PickRequest): Promise<readonly string[]>;
  readClipboardText(): Promise<string>;
  writeClipboardText(text: string): Promise<void>;
  /** Opens a file or folder with its own program. Answers the error's text, empty on success. */
  openPath(path: string): Promise<string>;
  /** Shows a file selected in its folder. */
  revealPath(path: string): Promise<void>;
  openExternal(url: string): Promise<void>;
  notify(notification: DeviceNotification): Promise<{ readonly shown: boolean }>;
}

export type FileEncoding = 'utf8' | 'base64';

export interface ReadFileOptions {
  readonly encoding: FileEncoding;
  readonly maxBytes: number;
}

export interface FileContent {
  readonly content: string;
  /** Of the whole file, in bytes. */
  readonly size: number;
  readonly truncated: boolean;
}

export interface ListDirOptions {
  readonly includeHidden: boolean;
  readonly limit: number;
}

export interface DirEntry {
  readonly name: string;
  readonly path: string;
  /** A link is "other", whatever it leads to. */
  readonly kind: 'file' | 'dir' | 'other';
  /** Size and time are those of what a link leads to, and 0 when that can't be examined. */
  readonly size: number;
  readonly modifiedAt: number;
}

export interface DirListing {
  readonly entries: readonly DirEntry[];
  readonly truncated: boolean;
}

export interface WriteFileOptions {
  readonly encoding: FileEncoding;
  readonly append: boolean;
  readonly createDirs: boolean;
}

export interface PickRequest {
  readonly kind: 'file' | 'files' | 'folder' | 'save';
  readonly title?: string | undefined;
  readonly filters?: readonly { readonly name: string; readonly extensions: readonly string[] }[] | undefined;
  readonly defaultName?: string | undefined;
}

export interface DeviceNotification {
  readonly title: string;
  readonly body?: string | undefined;
  readonly silent?: boolean | undefined;
}

let installed: RarezazHost | null = null;

export function installRarezazHost(host: RarezazHost | null): void {
  installed = host;
}

/** Null in a process that runs on nobody's desk, such as the service's. */
export const getRarezazHost = (): RarezazHost | null => installed;
