/**
 * When `min` is greater than `max`, the result is `max`.
 */
export const clamp = (n: number, min: number, max: number): number => Math.min(max, Math.max(min, n));
