import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { BrowserShell, type BrowserShellOptions } from '#rarezaz/shell/browser/browser-shell.ts';

export interface HeadlessShell {
  readonly shell: BrowserShell;
  /** A temporary folder, removed by `close`. */
  readonly folder: string;
  /** Exit codes with which the shell would have ended the process. */
  readonly exits: readonly number[];
  close(): Promise<void>;
}

/** The real shell, headless, serving `pages` (content by file name). */
export function headlessShell(
  pages: Readonly<Record<string, string>>,
  options: Partial<BrowserShellOptions> = {},
): HeadlessShell {
  const folder = mkdtempSync(join(tmpdir(), 'headless-shell-'));
  for (const [name, text] of Object.entries(pages)) {
    const file = join(folder, 'pages', name);
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, text);
  }
  const exits: number[] = [];
  const shell = new BrowserShell({
    appName: 'Test Host',
    appVersion: '1.2.3',
    execPath: process.execPath,
    icon: '',
    pages: { folder: join(folder, 'pages') },
    browser: process.env.KIVO_BROWSER ?? 'chromium',
    isHeadless: true,
    argv: [],
    userData: join(folder, 'user-data'),
    endProcess: code => void exits.push(code) as never,
    ...options,
  });
  return {
    shell,
    folder,
    exits,
    async close() {
      await shell.quit();
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}
