/** Tells whoever counts usage on this page what happened. A page on which nobody counts stays silent. */
export function countEvent(name: string, properties: Readonly<Record<string, string>>): void {
  window.dispatchEvent(new CustomEvent('kivo:analytics', { detail: { name, properties } }));
}
