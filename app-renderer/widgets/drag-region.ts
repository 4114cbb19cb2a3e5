import type { CSSProperties } from 'react';

type RegionStyle = CSSProperties & { readonly WebkitAppRegion: 'drag' | 'no-drag' };

/** A part of the page by which people move the window. */
export const DRAG_REGION_STYLE: RegionStyle = { WebkitAppRegion: 'drag' };
/** Controls inside such a part, which stay clickable. */
export const NO_DRAG_STYLE: RegionStyle = { WebkitAppRegion: 'no-drag' };
