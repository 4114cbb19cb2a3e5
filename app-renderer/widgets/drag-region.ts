import type { CSSProperties } from 'react';

type RegionStyle = CSSProperties & { readonly WebkitAppRegion: 'drag' | 'no-drag' };

/** A region that drags the window. */
export const DRAG_REGION_STYLE: RegionStyle = { WebkitAppRegion: 'drag' };
/** Keeps controls inside a drag region clickable. */
export const NO_DRAG_STYLE: RegionStyle = { WebkitAppRegion: 'no-drag' };
