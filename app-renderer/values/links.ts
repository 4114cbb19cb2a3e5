/** Whether a target lies outside the app. */
export const isExternalHref = (to: string): boolean => /^(\/\/|https?:\/\/|mailto:|tel:)/i.test(to);

export const isHttpUrl = (text: string): boolean => /^https?:\/\//i.test(text);

/** Scrolls to the element named by "#id". Returns false if there is none. */
export function scrollToAnchor(target: string): boolean {
  const element = document.getElementById(target.replace(/^#/, ''));
  element?.scrollIntoView({ behavior: 'smooth', block: 'start' });
  return element !== null;
}

/** Whether a URL points at the current page, ignoring query and hash. */
export function isThisPage(address: string): boolean {
  const pathOf = (target: string) => URL.parse(target, location.href)?.href.replace(/(index\.html)?([?#].*)?$/, '');
  return pathOf(address) === pathOf(location.href);
}
