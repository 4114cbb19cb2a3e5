export const isEventStream = (contentType: string | null): boolean => /text\/event-stream/i.test(contentType ?? '');

const LINE_FEED = 0x0a;

/** Calls `onLine` for each line of a UTF-8 byte stream. Holds only the unfinished last line. */
export class LineReader {
  readonly #decoder = new TextDecoder();
  readonly #onLine: (line: string) => void;
  readonly #mustInclude: string;
  #unfinished: Uint8Array[] = [];

  /** Skips lines without `mustInclude`. A chunk that has only such lines isn't even decoded. */
  constructor(onLine: (line: string) => void, mustInclude = '') {
    this.#onLine = onLine;
    this.#mustInclude = mustInclude;
  }

  write(chunk: Uint8Array): void {
    const end = chunk.lastIndexOf(LINE_FEED);
    if (end >= 0) {
      this.#read([...this.#unfinished, chunk.subarray(0, end)]);
      this.#unfinished = [];
    }
    // Copied, because the chunk's owner may reuse it.
    if (end + 1 < chunk.length) this.#unfinished.push(Buffer.from(chunk.subarray(end + 1)));
  }

  end(): void {
    if (this.#unfinished.length > 0) this.#read(this.#unfinished);
  }

  #read(pieces: Uint8Array[]): void {
    const bytes = Buffer.concat(pieces);
    if (!bytes.includes(this.#mustInclude)) return;
    for (const line of this.#decoder.decode(bytes).split('\n')) {
      if (line.includes(this.#mustInclude)) this.#onLine(line);
    }
  }
}

/** The payload of an event stream's `data:` line; empty for any other line. */
export const dataOf = (line: string): string =>
  line.startsWith('data:') ? line.slice('data:'.length, line.endsWith('\r') ? -1 : undefined).trimStart() : '';
