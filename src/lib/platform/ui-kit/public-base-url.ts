let base: string | undefined;

/** Sets where the service's public pages are, which links to them are built on. */
export function setPublicBaseUrl(url: string): void {
  base = url.replace(/\/+$/, '');
}

export const publicBaseUrl = (): string => base ?? globalThis.window?.location.origin ?? '';
