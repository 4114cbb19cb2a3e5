import { tellHost } from '#rarezaz/shared/invoke-host.ts';

/** Apps can only navigate away by opening an http(s) URL in the browser. */
export const openOutside = (target: string): void => {
  if (/^https?:/i.test(target)) tellHost('shell.openExternal', { url: target });
};
