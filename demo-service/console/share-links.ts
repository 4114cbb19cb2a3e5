import { randomBytes, randomUUID } from 'node:crypto';
import { z } from 'zod';
import { escapeHtml } from '#base/escape-html.ts';
import { hashShareToken, SHARE_LINK_LIFETIMES_MS } from '#modules/apps/share-links.ts';
import { SHARE_TTL_CHOICES, type ShareLink } from '#rarezaz/shared/app-console.ts';
import { page, type Routes, refuse, withOwnApp } from '../http.ts';
import type { ServiceApp } from '../service-state.ts';
import { appRecord } from './app-record.ts';

const liveLinks = ({ shareLinks }: ServiceApp) =>
  [...shareLinks.values()].filter(({ expiresAt }) => !expiresAt || Date.parse(expiresAt) > Date.now());

export const SHARE_LINK_ROUTES: Routes = {
  'GET /api/apps/:appId/share': withOwnApp(app => ({
    links: liveLinks(app)
      .map(({ tokenHash: _, ...link }) => link)
      .reverse(),
  })),
  'POST /api/apps/:appId/share': withOwnApp((app, call) => {
    const { ttl } = z.object({ ttl: z.enum(SHARE_TTL_CHOICES) }).parse(call.json());
    if (!app.published) return refuse(409, 'Publish the app before sharing it', 'unpublished');
    const token = randomBytes(24).toString('base64url');
    const expiresAt = ttl === 'permanent' ? null : new Date(Date.now() + SHARE_LINK_LIFETIMES_MS[ttl]).toISOString();
    const link = { id: randomUUID(), expiresAt, createdAt: new Date().toISOString() };
    app.shareLinks.set(link.id, { ...link, tokenHash: hashShareToken(token) });
    return { ...link, url: `${call.url.origin}/share/${token}` } satisfies ShareLink;
  }),
  'DELETE /api/apps/:appId/share/:linkId': withOwnApp(({ shareLinks }, { params: { linkId = '' } }) =>
    shareLinks.delete(linkId) ? { ok: true } : refuse(404, 'Link not found'),
  ),
  'GET /share/:token': ({ params: { token = '' } }, { apps }) => {
    const hash = hashShareToken(token);
    const app = apps.values().find(each => liveLinks(each).some(({ tokenHash }) => tokenHash === hash));
    if (!app) return refuse(404, 'This link has expired or was revoked');
    return page(
      `<p>This link grants access to ${escapeHtml(appRecord(app).name)}. The demo service can't run apps in a browser.`,
    );
  },
};
