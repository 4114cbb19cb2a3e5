// A model provider in a process of its own, so that its work doesn't count for the side that reads. It answers every
// request with as many events as the first path segment says, one write each, in the protocol of the rest of the path.
import { once } from 'node:events';
import { createServer } from 'node:http';

const text = 'a few words ';
const named = event => `event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`;
const chunk = values => `data: ${JSON.stringify({ id: 'reply', model: 'model', choices: [], ...values })}\n\n`;
const usage = { input_tokens: 100, output_tokens: 100 };

const STREAMS = {
  'v1/messages': {
    head: named({ type: 'message_start', message: { usage } }),
    event: named({ type: 'content_block_delta', index: 0, delta: { type: 'text_delta', text } }),
    tail: named({ type: 'message_delta', usage }),
  },
  'chat/completions': {
    head: chunk({ choices: [{ index: 0, delta: { role: 'assistant' } }] }),
    event: chunk({ choices: [{ index: 0, delta: { content: text }, finish_reason: null }] }),
    tail: `${chunk({ usage })}data: [DONE]\n\n`,
  },
  responses: {
    head: named({ type: 'response.output_item.added', output_index: 0, item: { type: 'message' } }),
    event: named({ type: 'response.output_text.delta', output_index: 0, delta: text }),
    tail: named({ type: 'response.completed', response: { usage } }),
  },
};

const server = createServer(async (request, response) => {
  const [, count, path] = /^\/(\d+)\/(.*)$/.exec(request.url);
  const { head, event, tail } = STREAMS[path];
  response.writeHead(200, { 'content-type': 'text/event-stream' }).write(head);
  for (let sent = 0; sent < Number(count); sent++) if (!response.write(event)) await once(response, 'drain');
  response.end(tail);
});
server.listen(0, '127.0.0.1', () => process.send(server.address().port));
process.on('disconnect', () => process.exit());
