import { readFile } from 'node:fs/promises';
import type { Socket } from 'node:net';

/** Linux lists the user of each TCP connection here. IPv4 connections of an IPv6 socket are in the second table. */
const TABLES = ['/proc/net/tcp', '/proc/net/tcp6'];

const hex = (number: number, length: number): string => number.toString(16).toUpperCase().padStart(length, '0');

/** An IPv4 address and port as the tables write them: "0100007F:1F90". */
const endpoint = (address = '', port = 0): string => {
  const bytes = address.split('.').map(part => hex(Number(part), 2));
  return `${bytes.reverse().join('')}:${hex(port, 4)}`;
};

/** Whether the program at the other end of a loopback connection belongs to this user. Always true off Linux. */
export async function isFromOwnUser(socket: Socket): Promise<boolean> {
  const from = endpoint(socket.remoteAddress, socket.remotePort);
  const to = endpoint(socket.localAddress, socket.localPort);
  const texts = await Promise.all(TABLES.map(path => readFile(path, 'utf8').catch(() => '')));
  if (texts.every(text => text === '')) return true;
  return texts
    .flatMap(text => text.split('\n'))
    .some(line => {
      const [, local, remote, , , , , user] = line.trim().split(/\s+/);
      return local?.endsWith(from) && remote?.endsWith(to) && Number(user) === process.getuid?.();
    });
}
