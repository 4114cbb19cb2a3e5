/** Joins class lists and skips falsy entries. Of conflicting Tailwind utilities the last one wins. */
export { twMerge as mergeClassNames } from 'tailwind-merge';
