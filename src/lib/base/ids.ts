// `crypto.randomUUID` exists only in secure contexts.
const uuid = (): string | undefined => globalThis.crypto?.randomUUID?.();
const randomDigits = (): string => Math.random().toString(36).slice(2);

export const cryptoRandomId = (): string => uuid() ?? randomDigits();

/** Also the id of a saved continuation, which must stay unique across windows. */
export const newActivityId = (): string => uuid() ?? `${Date.now()}-${randomDigits()}`;
