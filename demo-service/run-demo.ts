/*
 * Starts the demo service from environment variables, publishes its apps and returns the address
 * and token with which a host signs in.
 */
import { join } from 'node:path';
import type { CloudAddress } from '#rarezaz/main/cloud/cloud.ts';
import { DemoService } from './demo-service.ts';
import { APP_FOLDERS, Examples } from './examples.ts';
import { loadSigningKey } from './package-signer.ts';

/** Starts a demo service that offers the examples and the person's own apps, and lives as long as this process. */
export async function runDemo(userData: string): Promise<CloudAddress> {
  const { KIVO_DEMO_SCRIPTED, KIVO_EXAMPLES_DIR } = process.env;
  // The scripts are imported only when asked for. Otherwise `scripts` is undefined, and routes
  // that need AI refuse.
  const scripts = KIVO_DEMO_SCRIPTED === '1' ? (await import('./scripted/scripts.ts')).createScripts() : undefined;
  const service = new DemoService({
    scripts,
    signingKey: await loadSigningKey(join(userData, 'demo-signing-key.pem')),
  });
  // A folder from the environment replaces the usual ones; it is not added to them.
  const examples = new Examples(service, ...(KIVO_EXAMPLES_DIR ? [KIVO_EXAMPLES_DIR] : APP_FOLDERS));
  // Both must finish first: the address is read below, and a host should find the apps on its
  // first request.
  await Promise.all([service.listen(), examples.publish()]);
  const ai = scripts ? 'scripted AI' : 'no AI';
  console.log(`Signed in to the demo service at ${service.url} (${ai}). Set KIVO_CLOUD_URL to use a real one.`);
  return { baseUrl: service.url, token: service.issueToken(), refresh: () => examples.publish() };
}
