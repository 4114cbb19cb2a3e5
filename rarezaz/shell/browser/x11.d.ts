/** Types for the subset of the untyped "x11" package that the shell uses. */
declare module 'x11' {
  type Callback<Result> = (error: Error | null, result: Result) => void;

  interface Property {
    readonly data: Buffer;
  }

  interface Client {
    InternAtom(onlyIfExists: boolean, name: string, callback: Callback<number>): void;
    GetProperty(
      remove: 0,
      window: number,
      name: number,
      type: 0,
      offset: number,
      length: number,
      callback: Callback<Property>,
    ): void;
    ChangeProperty(mode: 0, window: number, name: number, type: number, units: 32, data: readonly number[]): void;
    ChangeWindowAttributes(window: number, attributes: { readonly eventMask: number }): void;
    MapWindow(window: number): void;
    UnmapWindow(window: number): void;
    SendEvent(window: number, propagate: boolean, eventMask: number, event: object): void;
    terminate(): void;
    on(event: 'event', listener: (event: { readonly name: string; readonly wid: number }) => void): void;
    on(event: 'error' | 'end', listener: (error?: Error) => void): void;
  }

  interface Display {
    readonly client: Client;
    readonly screen: readonly { readonly root: number }[];
  }

  const x11: {
    createClient(callback: Callback<Display>): void;
    readonly eventMask: Readonly<Record<'StructureNotify' | 'SubstructureNotify' | 'SubstructureRedirect', number>>;
  };
  export default x11;
}
