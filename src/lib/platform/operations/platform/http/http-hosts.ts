// SSRF protection: outbound requests never reach this machine or a private network. Other hosts are subject to the
// app's network policy.
import type { lookup as systemLookup } from 'node:dns';
import { BlockList, isIP, type LookupFunction } from 'node:net';
import { ExpectedError } from '#infra/errors.ts';
import type { NetworkPolicy } from '#platform/dsl/env-spec.ts';

/** A request or redirect that isn't sent, as opposed to a network error. The app's author can act on the reason. */
export class RequestRefused extends ExpectedError {
  constructor(message: string) {
    super(message, 'request_refused');
  }
}

// An IPv4 rule also matches the IPv4-mapped IPv6 address.
const blocked = new BlockList();
blocked.addSubnet('0.0.0.0', 8);
blocked.addSubnet('10.0.0.0', 8);
// Carrier-grade NAT, where one cloud has its metadata service.
blocked.addSubnet('100.64.0.0', 10);
blocked.addSubnet('127.0.0.0', 8);
blocked.addSubnet('169.254.0.0', 16);
blocked.addSubnet('172.16.0.0', 12);
blocked.addSubnet('192.168.0.0', 16);
// Covers `::`, `::1` and the deprecated IPv4-compatible addresses.
blocked.addSubnet('::', 96, 'ipv6');
blocked.addSubnet('fc00::', 7, 'ipv6');
blocked.addSubnet('fe80::', 10, 'ipv6');
blocked.addSubnet('fec0::', 10, 'ipv6');

const BLOCKED_NAME = /(^|\.)localhost$|^metadata\.google\.internal$/;

const isBlockedAddress = (address: string) => blocked.check(address, isIP(address) === 6 ? 'ipv6' : 'ipv4');

const normalizeHost = (host: string) => host.trim().toLowerCase().replace(/\.$/, '');

/** Takes a host as in `URL.hostname`, with IPv6 addresses in brackets. */
export function isBlockedHost(host: string): boolean {
  const name = normalizeHost(host).replace(/^\[|\]$/g, '');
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

/** `host` includes the port, unless it is the default. */
export function hostMatchesPattern(hostname: string, host: string, pattern: string): boolean {
  const plain = normalizeHost(pattern);
  const name = normalizeHost(hostname);
  if (plain === '') return false;
  if (plain.startsWith('*.')) return name.endsWith(plain.slice(1)) && name.length > plain.length - 1;
  const allowed = plain.includes('://') ? normalizeHost(URL.parse(plain)?.host ?? '') : plain;
  return allowed !== '' && (allowed === name || allowed === normalizeHost(host));
}

/**
 * A DNS lookup that refuses blocked addresses. Checking in the connection's own lookup, not beforehand, defeats DNS
 * rebinding.
 */
export function guardedLookup(resolve: typeof systemLookup): LookupFunction {
  return (hostname, options, callback) => {
    resolve(hostname, options, (error, found, family) => {
      const addresses = typeof found === 'string' ? [found] : (found ?? []).map(({ address }) => address);
      callback(!error && addresses.some(isBlockedAddress) ? refuseHost(hostname) : error, found, family);
    });
  };
}
