/** The largest icon image an app may have. */
export const MAX_APP_ICON_BYTES = 2 * 1024 * 1024;
