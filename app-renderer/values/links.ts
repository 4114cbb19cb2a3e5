import { prefersReducedMotion } from './motion.ts';

/** Whether a target lies outside the app. */
export const isExternalHref = (to: string): boolean => /^(\/\/|https?:\/\/|mailto:|tel:)/i.test(to);

export const isHttpUrl = (text: string): boolean => /^https?:\/\//i.test(text);

/** Scrolls to the element named by "#id". Returns false if there is none. */
export function scrollToAnchor(target: string): boolean {
  const element = document.getElementById(target.replace(/^#/, ''));
  element?.scrollIntoView({ behavior: prefersReducedMotion() ? 'instant' : 'smooth', block: 'start' });
  return element !== null;
}
