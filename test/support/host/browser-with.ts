import { writeFileSync } from 'node:fs';
import { join } from 'node:path';

/** Writes a wrapper script that starts the browser with one more command-line switch. */
export function browserWith(option: string, folder: string): string {
  const path = join(folder, 'browser.sh');
  const program = process.env.KIVO_BROWSER ?? 'chromium';
  writeFileSync(path, `#!/bin/sh\nexec '${program}' '${option}' "$@"\n`, { mode: 0o755 });
  return path;
}
