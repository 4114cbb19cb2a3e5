import type { ServiceData } from './service-data.ts';

/** Signs the device in for whoever opens it, and hands the token back as a link to the host and as a text to paste. */
export function connectPage(url: URL, service: ServiceData): Response {
  const token = service.issueToken([...service.users.values()][0]);
  const device = (url.searchParams.get('name') ?? '').replace(/[<&]/g, '');
  const html = `<!doctype html><title>Connect ${device}</title>
    <p><a href="kivo://auth/${token}">Connect ${device}</a><p>or paste this into the host: <code>${token}</code>`;
  return new Response(html, { headers: { 'content-type': 'text/html; charset=utf-8' } });
}
