export const isEventStream = (contentType: string | null): boolean => /text\/event-stream/i.test(contentType ?? '');

/** Decodes a UTF-8 byte stream and calls `onLine` for each line. Holds only the unfinished last line. */
export class LineReader {
  readonly #decoder = new TextDecoder();
  readonly #onLine: (line: string) => void;
  #unfinished = '';

  constructor(onLine: (line: string) => void) {
    this.#onLine = onLine;
  }

  write(chunk: Uint8Array): void {
    const text = this.#decoder.decode(chunk, { stream: true });
    let start = 0;
    for (let end = text.indexOf('\n'); end >= 0; end = text.indexOf('\n', start)) {
      const line = this.#unfinished + text.slice(start, end);
      this.#unfinished = '';
      start = end + 1;
      this.#onLine(line);
    }
    this.#unfinished += text.slice(start);
  }

  end(): void {
    const line = this.#unfinished + this.#decoder.decode();
    if (line !== '') this.#onLine(line);
  }
}

/** The payload of an event stream's `data:` line; empty for any other line. */
export const dataOf = (line: string): string =>
  line.startsWith('data:') ? line.slice('data:'.length, line.endsWith('\r') ? -1 : undefined).trimStart() : '';
