// The question that the user answers before an app from a file or a link is installed.
import { pickAppName } from '#i18n/localized.ts';
import type { AppMeta } from '#platform/dsl/document/app-meta.ts';
import type { AppAuthor } from '#rarezaz/shared/installed-app.ts';
import type { DesktopShell } from '#rarezaz/shell/desktop-shell.ts';
import { makeT } from '../i18n.ts';
import { abilitiesOf } from './abilities.ts';
import type { AppStore } from './app-store.ts';

export interface QuestionServices {
  readonly apps: AppStore;
  readonly shell: Pick<DesktopShell, 'showMessageBox' | 'focusedWindow'>;
  readonly locale: string;
}

/** What a validated document and the service say about an app. */
export interface OfferedApp {
  readonly meta: AppMeta;
  readonly author: AppAuthor;
  readonly provenance: string;
}

/** Returns whether the app may be installed. An update by the same author asks only if the app could then do more. */
export async function mayInstall(
  { apps, shell, locale }: QuestionServices,
  { meta, author, provenance }: OfferedApp,
): Promise<boolean> {
  const installed = await apps.get(meta.id);
  const isUpdate = installed?.author?.userId === author.userId;
  const current = isUpdate ? await apps.rarezazMeta(meta.id) : null;
  const added = abilitiesOf(meta).difference(current ? withFoldersInHome(abilitiesOf(current)) : new Set());
  if (isUpdate && added.size === 0) return true;

  const t = makeT(locale);
  const text = (key: string, values?: Record<string, string>) => t(`rarezaz.installQuestion.${key}`, values);
  const authorName = author.username ? `@${author.username}` : author.displayName;
  const detail = [
    authorName ? text('author', { author: quotable(authorName) }) : text('unknownAuthor'),
    // A newer service may report a provenance that has no text here. It must not look trusted.
    text(`provenance.${['own', 'reviewed'].includes(provenance) ? provenance : 'unreviewed'}`),
    '',
    text(isUpdate ? 'newAbilities' : 'abilities'),
    ...Array.from(added, ability => `• ${text(`ability.${ability}`)}`),
  ];
  const parent = shell.focusedWindow;
  const choice = await shell.showMessageBox({
    kind: 'question',
    message: text(isUpdate ? 'update' : 'install', { name: quotable(pickAppName(meta)) }),
    detail: detail.join('\n'),
    // The first button has the focus, and a stray Enter must not install.
    buttons: [t('common.cancel'), t(`rarezaz.launcher.${isUpdate ? 'update' : 'install'}`)],
    cancelButton: 0,
    ...(parent && { parent }),
  });
  return choice === 1;
}

/** An update from the home folder to a folder in it asks for less. */
const withFoldersInHome = (abilities: ReadonlySet<string>): Set<string> =>
  new Set(
    Array.from(abilities).flatMap(ability =>
      ability.endsWith('.home')
        ? ['home', 'documents', 'downloads'].map(scope => ability.replace('home', scope))
        : ability,
    ),
  );

const MAX_QUOTED_LENGTH = 48;

/** Text from a package must not be able to bury the question, add lines to it or reorder them. */
function quotable(text: string): string {
  const characters = [...text.replace(/[\s\p{Cc}\p{Bidi_Control}]+/gu, ' ').trim()];
  const isLong = characters.length > MAX_QUOTED_LENGTH;
  const shown = characters.slice(0, MAX_QUOTED_LENGTH).join('') + (isLong ? '…' : '');
  // Isolated, so that a right-to-left name doesn't turn the sentence around.
  return `\u2068${shown}\u2069`;
}
