// Pages have no network of their own. Some panels of the Builder ask the service about an app; the host passes on exactly
// these requests.
import type { CloudProxyRequest, CloudProxyResponse } from '#rarezaz/shared/cloud.ts';
import type { CloudConnection } from './connection.ts';

// A "*" is one segment of the path, below "/api/apps/".
const RULES = [
  ['GET', '*/workspace'],
  ['PATCH DELETE', '*'],
  ['POST DELETE', '*/icon'],
  ['GET POST', '*/share'],
  ['DELETE', '*/share/*'],
  ['GET POST', '*/members'],
  ['PATCH DELETE', '*/members/*'],
  ['PUT', '*/members/settings'],
  ['GET', '*/versions'],
  ['POST', '*/versions/*/branch'],
  ['GET', '*/versions/*/access'],
  ['POST', '*/publish'],
  ['GET POST PUT', '*/schedules'],
  ['GET', '*/env-spec'],
  ['GET', '*/env-spec/build-status'],
].map(([methods = '', path = '']) => ({
  methods: methods.split(' '),
  path: new RegExp(`^/api/apps/${path.replaceAll('*', '[^/?#]+')}$`),
}));

const FORWARDED_HEADERS = ['content-type', 'accept'];
const RETURNED_HEADERS = ['content-type', 'cache-control'];

const NOWHERE = 'http://page.invalid';

/** The path to send, or nothing when pages have no business there. */
export function allowedCloudPath(method: string, path: string): string | undefined {
  const url = URL.parse(path, NOWHERE);
  if (url?.origin !== NOWHERE || !path.startsWith('/api/')) return undefined;
  const isAllowed = RULES.some(rule => rule.methods.includes(method.toUpperCase()) && rule.path.test(url.pathname));
  return isAllowed ? url.pathname + url.search : undefined;
}

export async function proxyCloudRequest(
  cloud: Pick<CloudConnection, 'fetch'>,
  { method: asked, path, headers, body }: CloudProxyRequest,
): Promise<CloudProxyResponse> {
  const method = asked.toUpperCase();
  const target = allowedCloudPath(method, path);
  if (target === undefined) throw new Error(`not available in Kivo Rarezaz: ${method} ${path}`);

  const sent = headers
    .map(([name, value]) => [name.toLowerCase(), value] as const)
    .filter(([name]) => FORWARDED_HEADERS.includes(name));
  const response = await cloud.fetch(target, {
    method,
    headers: Object.fromEntries(sent),
    body: method === 'GET' || !body ? null : new Uint8Array(body),
  });
  return {
    status: response.status,
    statusText: response.statusText,
    headers: [...response.headers].filter(([name]) => RETURNED_HEADERS.includes(name)),
    body: await response.bytes(),
  };
}
