// The pages that the host opens in the user's browser.
import type { Routes } from '../http.ts';

const escapeHtml = (text: string): string => text.replace(/[<&]/g, char => `&#${char.charCodeAt(0)};`);

const page = (body: string): Response =>
  new Response(
    `<!doctype html><html lang="en"><meta name="color-scheme" content="light dark"><title>Kivo demo service</title>
    <body style="font: 16px/1.5 system-ui; max-width: 36rem; margin: 4rem auto"><h1>Kivo demo service</h1>${body}`,
    { headers: { 'content-type': 'text/html; charset=utf-8', 'cache-control': 'no-store' } },
  );

const noWebSite = (): Response =>
  page('<p>The demo service has no web site. Set <code>KIVO_CLOUD_URL</code> to use a real Kivo service.');

export const WEB_ROUTES: Routes = {
  'GET /rarezaz/connect': ({ query }, service) => {
    const token = service.issueToken();
    return page(`<p><a href="kivo://auth/${token}">Connect ${escapeHtml(query.name ?? '')}</a>
      <p>Or paste this token into Kivo Rarezaz: <code>${token}</code>`);
  },
  'GET /': noWebSite,
  'GET /apps/*': noWebSite,
  'GET /build/*': noWebSite,
};
