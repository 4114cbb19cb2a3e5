import { BUILD } from '#base/build-settings.ts';

/** The host's display name. */
export const PRODUCT_NAME = 'Kivo Rarezaz';

/** The host's reverse-DNS identifier on macOS. */
export const HOST_BUNDLE_ID = 'app.kivo.rarezaz';

/** The URL scheme for apps' assets and files. */
export const ASSET_PROTOCOL = 'kivo-asset';

/** The URL scheme of deep links. */
export const DEEP_LINK_PROTOCOL = 'kivo';

/** How the desktop knows app packages. */
export const PACKAGE_FILE_TYPE = { name: 'Kivo app package', extension: 'kivoapp', mimeType: 'application/x-kivoapp' };

/** Marks a start at login on the command line. */
export const LOGIN_ARGUMENT = '--hidden';

/** Increment on any breaking change to the IPC contract. */
export const IPC_CONTRACT_VERSION = 1;

/** The service's origin, unless overridden by the environment. */
export const DEFAULT_CLOUD_BASE_URL = BUILD?.cloudUrl ?? 'https://kivo.invalid';

/** The request header in which the host tells the service its version. */
export const HOST_VERSION_HEADER = 'x-kivo-host-version';

/** The download page for the host's installers. */
export const DOWNLOAD_PAGE_URL = BUILD?.downloadPageUrl ?? `${DEFAULT_CLOUD_BASE_URL}/rarezaz/download`;

/** The folder that serves the host's release feed, unless overridden by the environment. */
export const DEFAULT_FEED_URL = BUILD?.feedUrl ?? `${DEFAULT_CLOUD_BASE_URL}/rarezaz/releases`;

/** The default tile server of maps; its subdomains serve tiles too. */
export const MAP_TILE_HOST = 'tile.openstreetmap.org';
