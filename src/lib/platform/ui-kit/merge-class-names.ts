/**
 * Joins class lists and skips falsy entries. Of conflicting Tailwind utilities the last one wins. Don't call it while a
 * module loads: its first call is slow, and most apps' windows never need it.
 */
export { twMerge as mergeClassNames } from 'tailwind-merge';
