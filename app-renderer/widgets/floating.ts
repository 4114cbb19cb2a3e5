// Classes for popovers, using CSS anchor positioning: they stay inside the window and `overflow` doesn't clip them.

/** For a common ancestor of anchor and popover. Scopes the anchor name to this pair. */
export const FLOAT_SCOPE = '[anchor-scope:--anchor]';
/** For the anchor element. */
export const FLOAT_ANCHOR = '[anchor-name:--anchor]';
/** For the popover. Add its side, such as `[position-area:bottom]`; it flips when that side has no room. */
export const FLOATING = 'fixed z-50 [position-anchor:--anchor] [position-try:flip-block,flip-inline]';
