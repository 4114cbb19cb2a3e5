import type { Page } from 'playwright-core';
import type { AgentInvokeRequest, AgentStreamEvent } from '#platform/runtime/transport/transport.ts';

/** The service's side of the agent turns that a page starts. */
export interface AgentStream {
  requests(): Promise<AgentInvokeRequest[]>;
  /** Sends events to the latest turn. "done" and "error" end its stream. */
  send(...events: AgentStreamEvent[]): Promise<void>;
}

/** Replaces the page's `fetch` for agent turns, because `page.route` cannot stream a response. */
export async function interceptAgentTurns(page: Page): Promise<AgentStream> {
  const turns = await page.evaluateHandle(() => {
    const started: { request: AgentInvokeRequest; stream: ReadableStreamDefaultController<string> }[] = [];
    const { fetch } = window;
    window.fetch = async (url, init) => {
      if (url !== '/api/agent/invoke') return fetch(url, init);
      const request = JSON.parse(init?.body as string);
      const body = new ReadableStream<string>({ start: stream => void started.push({ request, stream }) });
      return new Response(body.pipeThrough(new TextEncoderStream()));
    };
    return started;
  });
  return {
    requests: () => turns.evaluate(started => started.map(({ request }) => request)),
    send: (...events) =>
      turns.evaluate((started, events) => {
        const stream = started.at(-1)?.stream;
        for (const event of events) {
          stream?.enqueue(`data: ${JSON.stringify(event)}\n\n`);
          if (event.type === 'done' || event.type === 'error') stream?.close();
        }
      }, events),
  };
}
