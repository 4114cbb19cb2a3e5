let base: string | undefined;

/** Sets the base URL for links to the service's public pages. */
export function setPublicBaseUrl(url: string): void {
  base = url.replace(/\/+$/, '');
}

export const publicBaseUrl = (): string => base ?? globalThis.window?.location.origin ?? '';
