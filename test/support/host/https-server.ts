// An HTTPS test server for example.org and its subdomains. Its key is not a secret.
import type { RequestListener } from 'node:http';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { getCACertificates, setDefaultCACertificates } from 'node:tls';

const key = `
-----BEGIN PRIVATE KEY-----
MIGHAgEAMBMGByqGSM49AgEGCCqGSM49AwEHBG0wawIBAQQgHU89sndtJ6RFO779
wXMIJmCv9og+ckyMQ3xK5sb9n6KhRANCAARqanwZKAQO9k/DEBpjfqpQSLhF7e9w
NSkQ1aMZUeXSECuN1xfYT6UA7MwKX/TEumVwZ6BCLrr5tpsasSWnOqZb
-----END PRIVATE KEY-----
`;

const cert = `
-----BEGIN CERTIFICATE-----
MIIBcjCCARegAwIBAgIBATAKBggqhkjOPQQDAjAVMRMwEQYDVQQDDApLaXZvIHRl
c3RzMCAXDTIwMDEwMTAwMDAwMFoYDzIxMjAwMTAxMDAwMDAwWjAVMRMwEQYDVQQD
DApLaXZvIHRlc3RzMFkwEwYHKoZIzj0CAQYIKoZIzj0DAQcDQgAEamp8GSgEDvZP
wxAaY36qUEi4Re3vcDUpENWjGVHl0hArjdcX2E+lAOzMCl/0xLplcGegQi66+bab
GrElpzqmW6NWMFQwJQYDVR0RBB4wHIINKi5leGFtcGxlLm9yZ4ILZXhhbXBsZS5v
cmcwDAYDVR0TBAUwAwEB/zAdBgNVHQ4EFgQUibC4dlxHd8LMeQgzeGs4R77NU6Mw
CgYIKoZIzj0EAwIDSQAwRgIhAJS8B51c272MUjcuJ8EnXdKDNP5L7Ogow7PvhGSs
+oIlAiEAlf7MlAXAOlw8qycuhKn29sbTE8877rBDm/kz+rJuLxw=
-----END CERTIFICATE-----
`;

/** Starts the server and makes this process trust it. */
export async function startHttpsServer(answer: RequestListener): Promise<{ port: number; close: () => void }> {
  setDefaultCACertificates([...getCACertificates(), cert]);
  const server = createServer({ key, cert }, answer);
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done));
  const close = () => {
    server.close();
    server.closeAllConnections();
  };
  return { port: (server.address() as AddressInfo).port, close };
}
