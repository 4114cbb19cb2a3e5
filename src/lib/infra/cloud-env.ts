// A cloud deployment's bindings (databases, buckets) and variables, by name. The desktop host has none.
export type CloudEnv = Readonly<Record<string, unknown>>;

let installed: CloudEnv | undefined;

/** Called by a cloud deployment's entry point before anything else runs. */
export function installKivoCloudflareEnv(env: CloudEnv | undefined): void {
  installed = env;
}

export const getKivoCloudflareEnv = (): CloudEnv | undefined => installed;
