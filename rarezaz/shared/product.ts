/** The host's display name. */
export const PRODUCT_NAME = 'Kivo Rarezaz';

/** The scheme under which pages load the files of apps. */
export const ASSET_PROTOCOL = 'kivo-asset';

/** The scheme of links that the desktop hands to the host. */
export const DEEP_LINK_PROTOCOL = 'kivo';

/** Raised when pages of one version could no longer talk to a host of another. */
export const IPC_CONTRACT_VERSION = 1;

/** The service's origin, unless the environment names another. */
export const DEFAULT_CLOUD_BASE_URL = 'https://kivo.invalid';

/** Where people get the host's installers. */
export const DOWNLOAD_PAGE_URL = `${DEFAULT_CLOUD_BASE_URL}/rarezaz/download`;

/** The default tile server of maps; its subdomains serve tiles too. */
export const MAP_TILE_HOST = 'tile.openstreetmap.org';
