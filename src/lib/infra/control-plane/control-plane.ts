// Selects the control plane of this process.
import { getKivoCloudflareEnv } from '#infra/cloud-env.ts';
import type { ControlPlane } from '#platform/operations/control-plane.ts';
import { controlPlaneFromBinding, HttpControlPlaneClient, type ServiceBinding } from './http-client.ts';

let local: ControlPlane | null = null;
let selected: ControlPlane | undefined;

/** Also resets the cached choice. */
export function installLocalControlPlane(controlPlane: ControlPlane | null): void {
  local = controlPlane;
  selected = undefined;
}
export const getLocalControlPlane = (): ControlPlane | null => local;

/** Chosen on first use, in this order: the cloud deployment's binding, a remote control plane, the local one. */
export function getControlPlane(): ControlPlane {
  selected ??= selectControlPlane();
  return selected;
}

function selectControlPlane(): ControlPlane {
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
