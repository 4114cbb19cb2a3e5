export const isEventStream = (contentType: string | null): boolean => /text\/event-stream/i.test(contentType ?? '');

const LINE_FEED = 0x0a;

/** Calls `onLine` for each line of a UTF-8 byte stream. Holds only the unfinished last line. */
export class LineReader {
  readonly #decoder = new TextDecoder();
  readonly #onLine: (line: string) => void;
  readonly #searched: readonly string[];
  #unfinished: Uint8Array[] = [];

  /** Skips lines with none of the `searched` texts. A chunk that has only such lines isn't even decoded. */
  constructor(onLine: (line: string) => void, searched: readonly string[] = ['']) {
    this.#onLine = onLine;
    this.#searched = searched;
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
    if (!this.#searched.some(text => bytes.includes(text))) return;
    for (const line of this.#decoder.decode(bytes).split('\n')) {
      if (this.#searched.some(text => line.includes(text))) this.#onLine(line);
    }
  }
}

/** The payload of an event stream's `data:` line; empty for any other line. */
export const dataOf = (line: string): string =>
  line.startsWith('data:') ? line.slice('data:'.length, line.endsWith('\r') ? -1 : undefined).trimStart() : '';
