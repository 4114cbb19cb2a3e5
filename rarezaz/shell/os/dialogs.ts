import { execFile } from 'node:child_process';
import type { FileFilter, MessageBoxOptions, OpenDialogOptions, SaveDialogOptions } from '../desktop-shell.ts';
import { utf8Environment } from './system.ts';

type Dialog<Options> = Omit<Options, 'parent'>;

export async function showOpenDialog(dialog: Dialog<OpenDialogOptions>, parent?: number): Promise<readonly string[]> {
  const kind = { file: [], files: ['--multiple', '--separator=\n'], folder: ['--directory'] }[dialog.select];
  const chosen = await show(['--file-selection', ...kind, ...fileArguments(dialog)], parent);
  // File names may contain line breaks, so split only before a slash.
  return chosen ? chosen.split(/\n(?=\/)/) : [];
}

export async function showSaveDialog(dialog: Dialog<SaveDialogOptions>, parent?: number): Promise<string | undefined> {
  const start = dialog.defaultPath === undefined ? [] : [`--filename=${dialog.defaultPath}`];
  const args = ['--file-selection', '--save', '--confirm-overwrite', ...start, ...fileArguments(dialog)];
  return (await show(args, parent)) || undefined;
}

export async function showMessageBox(box: MessageBoxOptions, title: string): Promise<number> {
  const { kind, message, detail, buttons, defaultButton = 0, cancelButton = defaultButton } = box;
  const args = [
    '--question',
    '--switch',
    '--no-markup',
    `--title=${title}`,
    `--icon-name=dialog-${kind}`,
    `--text=${detail ? `${message}\n\n${detail}` : message}`,
    ...buttons.map(label => `--extra-button=${label}`),
  ];
  const chosen = buttons.indexOf(await show(args));
  return chosen < 0 ? cancelButton : chosen;
}

function fileArguments({ title, filters = [] }: { title?: string; filters?: readonly FileFilter[] }): string[] {
  return [
    ...(title ? [`--title=${title}`] : []),
    ...filters.map(({ name, extensions }) => {
      const patterns = extensions.map(extension => (extension === '*' ? '*' : `*.${anyCase(extension)}`));
      return `--file-filter=${name.replaceAll('|', '/')} | ${patterns.join(' ')}`;
    }),
  ];
}

/** Cameras and old programs write upper-case extensions. */
function anyCase(extension: string): string {
  return extension.replace(/[a-z]/gi, letter => `[${letter.toLowerCase()}${letter.toUpperCase()}]`);
}

/** Resolves with the dialog's output, which is empty when it was dismissed. */
function show(args: readonly string[], parent?: number): Promise<string> {
  if (process.platform !== 'linux') return Promise.reject(new Error('This desktop has no dialogs yet'));
  const attached = parent === undefined ? [] : ['--modal', `--attach=${parent}`];
  return new Promise((resolve, reject) => {
    const dialog = execFile('zenity', [...args, ...attached], { env: utf8Environment() }, (error, output) => {
      process.off('exit', close);
      // zenity exits with 1 when dismissed and for every extra button.
      if (error && error.code !== 1) {
        const text = error.code === 'ENOENT' ? 'Dialogs need the program "zenity": please install it' : error.message;
        reject(new Error(text));
      } else {
        resolve(output.replace(/\n$/, ''));
      }
    });
    const close = (): void => void dialog.kill();
    process.on('exit', close);
  });
}
