// Which page an app shows, and which ones a viewer may open. This only affects the UI: data is protected by the rules
// of collections and operations.

import { ownField } from '#base/records.ts';
import type { AccessSubject } from '../document/access-schema.ts';
import { subjectAllows } from './access.ts';

/** The session state key that holds the current page's key. */
export const PAGE_STATE_KEY = '__page';

/** The viewer, as known to a page. */
export interface PageAccessViewer {
  readonly kind: 'user' | 'guest';
  readonly isOwner: boolean;
  readonly roles?: readonly string[] | undefined;
}

export function canViewPage(
  pages: Readonly<Record<string, AccessSubject>> | null | undefined,
  page: string,
  viewer: PageAccessViewer | null | undefined,
): boolean {
  const subject = ownField(pages, page);
  if (subject === undefined || !viewer) return true;
  return subjectAllows(subject, {
    isOwner: viewer.isOwner,
    signedIn: viewer.kind === 'user',
    roles: viewer.roles ?? [],
  });
}

/**
 * The page to show: the requested one, even if forbidden (the router then shows a notice), else the first that the
 * viewer may open, else the first.
 */
export function pickCurrentPage(
  pages: readonly string[],
  requested: unknown,
  mayOpen?: (page: string) => boolean,
): string | undefined {
  if (typeof requested === 'string' && pages.includes(requested)) return requested;
  return (mayOpen && pages.find(mayOpen)) ?? pages[0];
}
