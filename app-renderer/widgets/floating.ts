// What floats beside a part of the page. The browser keeps it in the window and clear of all that would cut it off.

/** On an element around both of them: other pairs keep to themselves. */
export const FLOAT_SCOPE = '[anchor-scope:--anchor]';
/** On the part of the page. */
export const FLOAT_ANCHOR = '[anchor-name:--anchor]';
/** On what floats, with the side on which it does: `[position-area:bottom]`. Where that has no room, the other one. */
export const FLOATING = 'fixed z-50 [position-anchor:--anchor] [position-try:flip-block,flip-inline]';
