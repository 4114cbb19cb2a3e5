// What a cloud deployment hands to its code: bindings (databases, buckets) and variables, by name. The desktop has none.
export type CloudEnv = Readonly<Record<string, unknown>>;

let installed: CloudEnv | undefined;

/** A cloud deployment's entry point gives its environment here, before anything else runs. */
export function installKivoCloudflareEnv(env: CloudEnv | undefined): void {
  installed = env;
}

export const getKivoCloudflareEnv = (): CloudEnv | undefined => installed;
