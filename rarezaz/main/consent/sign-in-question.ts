import { type CloudClient, openCloudClient } from '../cloud/cloud.ts';
import { CloudError } from '../errors.ts';
import { makeT } from '../i18n.ts';
import { type Asker, ask, nameOf, quotable } from './ask.ts';

export interface SignInServices extends Asker {
  readonly shell: Asker['shell'] & Parameters<typeof openCloudClient>[0];
  readonly cloud: CloudClient;
}

/**
 * Returns whether a link may sign this device in. Any web page can open one, and the apps of its account would count as
 * the user's own.
 */
export async function maySignIn(services: SignInServices, token: string): Promise<boolean> {
  const { shell, cloud, locale } = services;
  // Until then the host only looks signed out.
  await cloud.tokenLoaded;
  if (cloud.awaitsSignInLink) return true;
  if (cloud.status().loggedIn) {
    console.warn('[deep-link] auth link ignored: already signed in, and no sign-in was started on this device');
    return false;
  }
  const user = await openCloudClient(shell, cloud.baseUrl, token).me();
  if (!user) throw new CloudError('the service does not know it');
  const t = makeT(locale);
  const message = t('rarezaz.signInQuestion.message', { name: quotable(nameOf(user) || user.id) });
  const agrees = await ask(services, message, t('rarezaz.signInQuestion.detail'), t('rarezaz.account.signIn'));
  return agrees && !cloud.status().loggedIn;
}
