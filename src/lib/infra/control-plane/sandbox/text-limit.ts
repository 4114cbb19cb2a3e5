import type { Json } from './runner-messages.ts';

/** What a body and the host may hand to each other at once, in characters. */
const MAX_TEXT_LENGTH = 64 * 1024 * 1024;

export const isTooLong = (text: Json | undefined): boolean => text !== undefined && text.length > MAX_TEXT_LENGTH;
