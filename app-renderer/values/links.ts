/** Whether a target lies outside the app. */
export const isExternalHref = (to: string): boolean => /^(\/\/|https?:\/\/|mailto:|tel:)/i.test(to);

export const isHttpUrl = (text: string): boolean => /^https?:\/\//i.test(text);
