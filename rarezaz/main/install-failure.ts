import type { FailedInstall } from '#rarezaz/shared/installed-app.ts';
import { makeT } from './i18n.ts';

type Values = Parameters<ReturnType<typeof makeT>>[1];

/** Says why an install failed, with a text from `rarezaz.install.failed`. */
export function installFailure(
  locale: string,
  reason: Exclude<FailedInstall['reason'], 'cancelled'>,
  key: string,
  values?: Values,
): FailedInstall {
  return { ok: false, reason, message: makeT(locale)(`rarezaz.install.failed.${key}`, values) };
}
