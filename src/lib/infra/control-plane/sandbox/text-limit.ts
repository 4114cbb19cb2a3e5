import type { Json } from './runner-messages.ts';

/** Maximum length of one JSON string passed between a body and the host. */
const MAX_TEXT_LENGTH = 64 * 1024 * 1024;

export const isTooLong = (text: Json | undefined): boolean => text !== undefined && text.length > MAX_TEXT_LENGTH;
