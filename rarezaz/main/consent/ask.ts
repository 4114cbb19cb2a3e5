import type { DesktopShell } from '#rarezaz/shell/desktop-shell.ts';
import { makeT } from '../i18n.ts';

export interface Asker {
  readonly shell: Pick<DesktopShell, 'showMessageBox' | 'focusedWindow'>;
  readonly locale: string;
}

/** Returns whether the user has chosen the button `action`. */
export async function ask({ shell, locale }: Asker, message: string, detail: string, action: string): Promise<boolean> {
  const parent = shell.focusedWindow;
  const choice = await shell.showMessageBox({
    kind: 'question',
    message,
    detail,
    // The first button has the focus, and a stray Enter must not agree.
    buttons: [makeT(locale)('common.cancel'), action],
    cancelButton: 0,
    ...(parent && { parent }),
  });
  return choice === 1;
}

interface Person {
  readonly username?: string | null | undefined;
  readonly displayName?: string | null | undefined;
}

/** The username comes first because nobody else can have it. No display name may look like one. */
export const nameOf = ({ username, displayName }: Person): string | undefined =>
  username ? `@${username}` : displayName?.replace(/^[@＠﹫\s\p{C}\p{DI}]+/u, '');

const MAX_QUOTED_LENGTH = 48;

/** Text from outside must not be able to bury the question, add lines to it or reorder them. */
export function quotable(text: string): string {
  const characters = [...text.replace(/[\s\p{Cc}\p{Bidi_Control}]+/gu, ' ').trim()];
  const isLong = characters.length > MAX_QUOTED_LENGTH;
  const shown = characters.slice(0, MAX_QUOTED_LENGTH).join('') + (isLong ? '…' : '');
  // Isolated, so that a right-to-left name doesn't turn the sentence around.
  return `\u2068${shown}\u2069`;
}
