import { spawn } from 'node:child_process';
import type { Readable } from 'node:stream';

export interface Display {
  /** The value for `DISPLAY`. */
  readonly name: string;
  close(): void;
}

/** The machine's display, else Xvfb with a window manager, so that windows are measured as users get them. */
export async function openDisplay(): Promise<Display> {
  return process.env.DISPLAY ? { name: process.env.DISPLAY, close() {} } : openVirtualDisplay('openbox');
}

/** With a window manager windows have frames, and can be hidden and held to their sizes. */
export async function openVirtualDisplay(windowManager?: string): Promise<Display> {
  // Without `-noreset`, Xvfb resets and drops connecting clients when its last client disconnects.
  const server = spawn('Xvfb', ['-displayfd', '3', '-noreset', '-screen', '0', '1600x1000x24'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  });
  const number = await new Promise<string>((resolve, reject) => {
    server.once('error', () => reject(new Error('Windows need a display: install Xvfb')));
    (server.stdio[3] as Readable).once('data', data => resolve(String(data).trim()));
  });
  const name = `:${number}`;
  // The window manager exits with its display.
  if (windowManager) spawn(windowManager, [], { env: { ...process.env, DISPLAY: name }, stdio: 'ignore' });
  return { name, close: () => void server.kill() };
}
