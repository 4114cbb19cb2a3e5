declare const matchMedia: (query: string) => { readonly matches: boolean };

/** For movements by script. The stylesheet stops all others. */
export const prefersReducedMotion = (): boolean => matchMedia('(prefers-reduced-motion: reduce)').matches;
