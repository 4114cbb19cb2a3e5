/** A value that another process has serialized, so that this one can forward it without parsing it. */
export class SerializedJson {
  /** UTF-8. */
  readonly bytes: Uint8Array;
  /** The value in short, for a log. */
  readonly preview: unknown;

  constructor(bytes: Uint8Array, preview: unknown) {
    // Not a Buffer: the bridge to the page would first turn that into a list of numbers.
    this.bytes = new Uint8Array(bytes.buffer, bytes.byteOffset, bytes.length);
    this.preview = preview;
  }

  get text(): string {
    return new TextDecoder().decode(this.bytes);
  }

  parse(): unknown {
    return JSON.parse(this.text);
  }
}
