/** Serves the maps' default tiles, also under names below its own. */
export const MAP_TILE_HOST = 'tile.openstreetmap.org';
