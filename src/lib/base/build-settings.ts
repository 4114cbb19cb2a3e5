/** What `npm run package` builds into the host. Environment variables still take precedence at run time. */
export interface BuildSettings {
  readonly version?: string | undefined;
  readonly cloudUrl?: string | undefined;
  readonly downloadPageUrl?: string | undefined;
  /** The folder URL that serves the release feed and the images. */
  readonly feedUrl?: string | undefined;
  /** Verifies the release feed: Ed25519, in PEM. Without it the host doesn't update itself. */
  readonly feedPublicKey?: string | undefined;
  readonly analyticsAppId?: string | undefined;
}

/** Replaced by the bundler. */
declare const KIVO_BUILD: BuildSettings | undefined;

/** Undefined when the host runs from its sources, and in pages, which get these values from `host.info`. */
export const BUILD = typeof KIVO_BUILD === 'undefined' ? undefined : KIVO_BUILD;
