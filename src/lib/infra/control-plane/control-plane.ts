// Which control plane this process uses.
import { getKivoCloudflareEnv } from '#infra/cloud-env.ts';
import { type ControlPlane, provideControlPlane } from '#platform/operations/control-plane.ts';
import { controlPlaneFromBinding, HttpControlPlaneClient, type ServiceBinding } from './http-client.ts';

let local: ControlPlane | null = null;
let chosen: ControlPlane | undefined;

/** Takes the place of whatever was chosen before. */
export function installLocalControlPlane(controlPlane: ControlPlane | null): void {
  local = controlPlane;
  chosen = undefined;
}
export const getLocalControlPlane = (): ControlPlane | null => local;

/** The process's control plane, chosen at the first use: the cloud deployment's, a remote one, or this device's. */
export function getControlPlane(): ControlPlane {
  chosen ??= choose();
  return chosen;
}

function choose(): ControlPlane {
  const cloud = getKivoCloudflareEnv();
  if (typeof cloud?.CONTROL === 'object' && cloud.CONTROL !== null) {
    const token = cloud.KIVO_CONTROL_PLANE_TOKEN;
    return controlPlaneFromBinding(cloud.CONTROL as ServiceBinding, typeof token === 'string' ? token : undefined);
  }
  const { KIVO_CONTROL_PLANE_URL: url, KIVO_CONTROL_PLANE_TOKEN: token } = process.env;
  if (url) return new HttpControlPlaneClient(url, token);
  if (local) return local;
  throw new Error('Cloudflare CONTROL service binding is required; no local control plane is installed');
}

provideControlPlane(getControlPlane);
