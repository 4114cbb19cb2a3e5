// The gateway against reading the same upstream with a bare `fetch`. The database is in memory: the service's own is
// remote, and its latency is not the gateway's.
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { handleLlmProxyRequest } from '#infra/llm-proxy/handler.ts';
import { mintAgentLlmToken } from '#infra/llm-proxy/tokens/tokens.ts';
import { addProvider } from '#test/support/data/metering.ts';
import { openPlatformData } from '#test/support/data/platform-data.ts';
import { type Bench, type Figure, medianOf, medianRatio } from './support/measure.ts';

/**
 * The path serves the bare fetch alone. The gateway is called at one fixed path, whatever protocol
 * its provider speaks.
 */
const PROTOCOLS = [
  { protocol: 'anthropic', path: '/v1/messages', limit: 2 },
  { protocol: 'openai-chat', path: '/chat/completions', limit: 5 },
  { protocol: 'openai-responses', path: '/responses', limit: 5 },
] as const;

const MB = 1024 * 1024;
/** At 125 bytes or more each, this many events exceed 100 MB. */
const LONG_REPLY_EVENTS = 850_000;

const post = { method: 'POST', body: JSON.stringify({ model: 'model', stream: true, messages: [] }) };

type Send = () => Promise<Response>;

/**
 * Prepares two ways to request the same reply. The number of events is part of the base URL, so
 * both ask the upstream for the same length, and part of the provider id, so the three lengths
 * tried per protocol don't collide.
 */
async function connect(origin: string, { protocol, path }: (typeof PROTOCOLS)[number], events: number) {
  const [providerId, baseUrl] = [`${protocol}-${events}`, `${origin}/${events}`];
  await addProvider(providerId, { protocol, baseUrl, model: 'model' });
  const { token } = await mintAgentLlmToken({
    agentKind: 'inner',
    sessionId: 'session',
    appId: 'app',
    agentName: 'agent',
    providerId,
    maxRequests: null,
    meterContext: {
      reason: 'inner',
      ownerKind: 'user',
      ownerId: 'user',
      model: 'model',
      planCode: 'free',
      sponsored: false,
    },
  });
  const init = { ...post, headers: { 'x-api-key': token } };
  // The handler is called in this process, without a server in front. Each send builds a new
  // Request, because a request's body can be read just once.
  const gateway: Send = () => handleLlmProxyRequest(new Request('https://service.test/v1/messages', init));
  const bare: Send = () => fetch(baseUrl + path, post);
  return { gateway, bare };
}

async function drain(send: Send, onChunk?: (chunk: Uint8Array) => void): Promise<void> {
  const { ok, status, body } = await send();
  // Without this check, a quick error response would be timed as a fast reply.
  if (!ok || !body) throw new Error(`HTTP ${status}`);
  for await (const chunk of body) onChunk?.(chunk);
}

/**
 * Reads the reply to its end even though the first chunk settles the result, so that no leftover
 * stream disturbs the next measurement.
 */
async function firstByteMs(send: Send): Promise<number> {
  const start = performance.now();
  let first: number | undefined;
  await drain(send, () => {
    first ??= performance.now() - start;
  });
  // An empty reply gives NaN instead of 0, which would look like an instant answer.
  return first ?? Number.NaN;
}

function retainedMb(): number {
  // The second run frees the buffers that the first found unreachable.
  globalThis.gc?.();
  globalThis.gc?.();
  // Chunks of a stream keep their bytes outside the JavaScript heap, so the heap alone would miss
  // buffers that pile up.
  const { heapUsed, arrayBuffers } = process.memoryUsage();
  return (heapUsed + arrayBuffers) / MB;
}

/** The most that retained memory rises while the reply passes, sampled every 10 MB. */
async function memoryGrowthMb(send: Send): Promise<number> {
  const before = retainedMb();
  const samples: number[] = [];
  let bytes = 0;
  await drain(send, chunk => {
    bytes += chunk.length;
    // The first chunk takes a sample, then the first chunk past 10 MB, past 20 MB and so on.
    if (bytes > samples.length * 10 * MB) samples.push(retainedMb());
  });
  // A reply that ends early would prove nothing about memory. Passing this check also means that
  // there are samples to take the maximum of.
  if (bytes < 100 * MB) throw new Error(`the reply had only ${bytes} bytes`);
  return Math.max(0, Math.max(...samples) - before);
}

const bench: Bench = async () => {
  const data = openPlatformData();
  // In a child process, the upstream's memory stays out of the figures taken here.
  const server = fork(new URL('support/event-server.js', import.meta.url));
  try {
    // The server's first message carries its port, so waiting for it also ensures that it is up.
    const origin = `http://127.0.0.1:${(await once(server, 'message'))[0]}`;
    const figures: Figure[] = [];
    for (const entry of PROTOCOLS) {
      const { protocol, limit } = entry;
      const { gateway, bare } = await connect(origin, entry, 10_000);
      const ratio = await medianRatio(
        () => drain(gateway),
        () => drain(bare),
      );
      const short = await connect(origin, entry, 1);
      const delay = await medianOf(async () => (await firstByteMs(short.gateway)) - (await firstByteMs(short.bare)));
      const growth = await memoryGrowthMb((await connect(origin, entry, LONG_REPLY_EVENTS)).gateway);
      figures.push(
        { name: `${protocol}: 10,000 events against a bare fetch`, measured: ratio, limit, unit: 'times' },
        { name: `${protocol}: added time to the first byte`, measured: delay, limit: 5, unit: 'ms' },
        { name: `${protocol}: memory growth over a reply of 100 MB`, measured: growth, limit: 5, unit: 'MB' },
      );
    }
    return figures;
  } finally {
    // A running child would keep this process from ending.
    server.kill();
    data.close();
  }
};

export default bench;
