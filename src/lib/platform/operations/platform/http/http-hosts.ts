// Which hosts an outbound request may reach: never this machine or its network, and else what the app's environment says.
import type { lookup as systemLookup } from 'node:dns';
import { BlockList, isIP, type LookupFunction } from 'node:net';
import type { NetworkPolicy } from '#modules/apps/env-specs/env-specs.ts';

/** A request that is not sent, or a redirect that is not followed. What fails on the wire is none. */
export class RequestRefused extends Error {}

// An IPv4 rule also matches that address written as IPv6.
const blocked = new BlockList();
blocked.addSubnet('0.0.0.0', 8);
blocked.addSubnet('10.0.0.0', 8);
blocked.addSubnet('127.0.0.0', 8);
blocked.addSubnet('169.254.0.0', 16);
blocked.addSubnet('172.16.0.0', 12);
blocked.addSubnet('192.168.0.0', 16);
// Holds `::`, `::1` and an old way to write IPv4.
blocked.addSubnet('::', 96, 'ipv6');
blocked.addSubnet('fc00::', 7, 'ipv6');
blocked.addSubnet('fe80::', 10, 'ipv6');

const BLOCKED_NAME = /(^|\.)localhost$|^metadata\.google\.internal$/;

const isBlockedAddress = (address: string) => blocked.check(address, isIP(address) === 6 ? 'ipv6' : 'ipv4');

const plainHost = (host: string) => host.trim().toLowerCase().replace(/\.$/, '');

/** Tests a host as URLs have it, an IPv6 address in its brackets. */
export function isBlockedHost(host: string): boolean {
  const name = plainHost(host).replace(/^\[|\]$/g, '');
  return isIP(name) ? isBlockedAddress(name) : BLOCKED_NAME.test(name);
}

const refuseHost = (host: string) => new RequestRefused(`platform.http.request blocked host '${host}'`);

export function assertAllowedUrl(url: URL): void {
  if (url.protocol !== 'https:') throw new RequestRefused('platform.http.request only supports https URLs');
  if (isBlockedHost(url.hostname)) throw refuseHost(url.hostname);
  if (url.username || url.password) throw new RequestRefused('platform.http.request URL credentials are not allowed');
}

export function assertNetworkAllows(url: URL, network: NetworkPolicy): void {
  if (network.mode === 'open') return;
  if (network.mode !== 'allowlist') {
    throw new RequestRefused("platform.http.request blocked by env network.mode='none'");
  }
  if (!network.allowlist.some(pattern => hostMatchesPattern(url.hostname, url.host, pattern))) {
    throw new RequestRefused(`platform.http.request host '${url.host}' is not in env network.allowlist`);
  }
}

/** `host` carries the port, where it isn't the usual one. */
export function hostMatchesPattern(hostname: string, host: string, pattern: string): boolean {
  const plain = plainHost(pattern);
  const name = plainHost(hostname);
  if (plain === '') return false;
  if (plain.startsWith('*.')) return name.endsWith(plain.slice(1)) && name.length > plain.length - 1;
  const allowed = plain.includes('://') ? plainHost(URL.parse(plain)?.host ?? '') : plain;
  return allowed !== '' && (allowed === name || allowed === plainHost(host));
}

/**
 * Resolves names for a connection and refuses those that lead to a blocked address. Testing here, and not before, leaves
 * nobody the time to let a name lead elsewhere.
 */
export function guardedLookup(resolve: typeof systemLookup): LookupFunction {
  return (hostname, options, callback) => {
    resolve(hostname, options, (error, found, family) => {
      const addresses = typeof found === 'string' ? [found] : (found ?? []).map(({ address }) => address);
      callback(!error && addresses.some(isBlockedAddress) ? refuseHost(hostname) : error, found, family);
    });
  };
}
