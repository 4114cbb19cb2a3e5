import type { InterfaceDefinition, Message, MessageBus } from 'dbus-native';

/** An object of another program, and the interface through which it is used. */
export interface BusService {
  readonly destination: string;
  readonly path: string;
  readonly interface: string;
}

/** A value with an explicit D-Bus type. */
export type Variant = readonly [signature: string, value: unknown];

/** Encodes an `a{sv}` dictionary. Entries that are `undefined` are left out. */
export const dictionary = (entries: Readonly<Record<string, Variant | undefined>>) =>
  Object.entries(entries).filter(([, value]) => value !== undefined);

/** D-Bus strings can't contain NUL. */
export const busText = (text: string): string => text.replaceAll('\0', ' ');

/** Long enough for the bus to start a service on demand. */
const CALL_TIMEOUT_MS = 10_000;

const BUS_DAEMON = {
  destination: 'org.freedesktop.DBus',
  path: '/org/freedesktop/DBus',
  interface: 'org.freedesktop.DBus',
};

/** One connection to the session bus. It connects on first use; without a working bus every method rejects. */
export class SessionBus {
  readonly #address: string;
  #bus: Promise<MessageBus> | undefined;

  constructor(address: string) {
    this.#address = address;
  }

  /** This connection's unique name, such as ":1.42". */
  async name(): Promise<string> {
    return (await this.#connected()).name ?? '';
  }

  async call<Result = void>(service: BusService, member: string, signature = '', ...body: unknown[]): Promise<Result> {
    return (await this.#connected()).invoke<Result>({ ...service, member, ...(signature && { signature, body }) });
  }

  /** Resolves once the subscription is in effect. It lasts as long as the connection. */
  async onSignal<Args extends unknown[]>(
    service: BusService,
    member: string,
    listener: (...args: Args) => void,
    filter = '',
  ): Promise<void> {
    const bus = await this.#connected();
    const { destination, path, interface: name } = service;
    bus.connection.on('message', (message: Message) => {
      const matches = message.member === member && message.path === path && message.interface === name;
      if (matches) listener(...((message.body ?? []) as Args));
    });
    await bus.watch(`type='signal',sender='${destination}',path='${path}',member='${member}'${filter}`);
  }

  /** Reports whenever a service starts or stops. */
  onOwnerChanged({ destination }: BusService, listener: (isRunning: boolean) => void): Promise<void> {
    const onChange = (name: string, _previous: string, owner: string) => name === destination && listener(owner !== '');
    return this.onSignal(BUS_DAEMON, 'NameOwnerChanged', onChange, `,arg0='${destination}'`);
  }

  async emit(path: string, interfaceName: string, member: string, signature = '', ...body: unknown[]): Promise<void> {
    (await this.#connected()).sendSignal(path, interfaceName, member, signature, body);
  }

  async export(path: string, definition: InterfaceDefinition): Promise<void> {
    const { defineInterface } = await import('dbus-native');
    await (await this.#connected()).export(path, defineInterface(definition));
  }

  close(): void {
    // A connection that never opened needs no closing.
    this.#bus?.then(bus => bus.close()).catch(() => {});
  }

  #connected(): Promise<MessageBus> {
    this.#bus ??= this.#connect();
    return this.#bus;
  }

  async #connect(): Promise<MessageBus> {
    // Imported lazily to keep it off the startup path.
    const { sessionBus } = await import('dbus-native');
    const bus = sessionBus({ busAddress: decodeURIComponent(this.#address), timeout: CALL_TIMEOUT_MS });
    const failed = new Promise<never>((_resolve, reject) => bus.connection.on('error', reject));
    // The first reply follows the handshake that assigns the connection's name.
    await Promise.race([bus.getId(), failed]);
    return bus;
  }
}

/** Returns a function that logs why a feature is unavailable, the first time it is called. */
export function unavailableWarning(feature: string): (error: Error) => void {
  let hasWarned = false;
  return error => {
    if (!hasWarned) console.warn(`[shell] ${feature} unavailable: ${error.message}`);
    hasWarned = true;
  };
}
