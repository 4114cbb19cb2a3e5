/** The sandbox environment that an app's code runs in. */
export interface EnvSpec {
  /** What the environment's image is built from. */
  readonly image: {
    readonly baseKey: string;
    readonly baseDigest: string;
    /** Script that is run when the image is built. */
    readonly setup: string;
  };
  /** Rules of the running environment. */
  readonly runtime: {
    readonly network: NetworkPolicy;
    readonly binaryAllowlist: readonly string[];
    readonly mounts: {
      readonly workspace: { readonly persistent: boolean };
      readonly tmp: { readonly sizeMb: number };
    };
    readonly limits: {
      readonly cpu: number;
      readonly memory: string;
      readonly pids: number;
      readonly walltimeSec: number;
    };
    readonly lifecycle: { readonly startOnAppOpen: boolean };
    /** The secrets that the app may use in request headers. */
    readonly secretsRefs: readonly string[];
  };
}

export type NetworkPolicy =
  { readonly mode: 'none' | 'open' } | { readonly mode: 'allowlist'; readonly allowlist: readonly string[] };
