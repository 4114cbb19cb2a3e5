// The pages that the host opens in the user's browser.
import { escapeHtml } from '#base/escape-html.ts';
import { acceptsJoinRequests } from '../console/members.ts';
import { page, type Routes } from '../http.ts';

/**
 * The form has no `action`, so the browser posts it to the address of the page that shows it.
 */
const JOIN_FORM = `<form method="post"><p>This app is private. <label>Ask to join as
  <input name="email" type="email" placeholder="name@example.com" required></label> <button>Send</button></form>`;

const noWebSite = (): Response =>
  page('<p>The demo service has no web site. Set <code>KIVO_CLOUD_URL</code> to use a real Kivo service.');

export const WEB_ROUTES: Routes = {
  'GET /rarezaz/connect': ({ query }, service) => {
    // Each load of the page issues a new token, and the link and the text to copy carry the same
    // one.
    const token = service.issueToken();
    // The name comes from the address and goes into HTML, hence the escaping.
    return page(`<p><a href="kivo://auth/${token}">Connect ${escapeHtml(query.name ?? '')}</a>
      <p>Or paste this token into Kivo Rarezaz: <code>${token}</code>`);
  },
  'GET /': noWebSite,
  'GET /apps/:appId': ({ params: { appId = '' } }, { apps }) => {
    const app = apps.get(appId);
    // An unknown app gets the same page as one that takes no join requests.
    return app && acceptsJoinRequests(app) ? page(JOIN_FORM) : noWebSite();
  },
  'GET /app/*': noWebSite,
  'GET /build/*': noWebSite,
};
