/**
 * The 32-bit FNV-1a hash of a string's UTF-16 code units. Must never change: stored names and generated images depend
 * on it.
 */
export function fnv1a32(text: string): number {
  let hash = 2166136261;
  for (let at = 0; at < text.length; at++) hash = Math.imul(hash ^ text.charCodeAt(at), 16777619);
  return hash >>> 0;
}
