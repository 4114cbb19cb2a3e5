import type { Done, HostChannel, HostReply, HostRequest } from '#rarezaz/shared/api.ts';
import type { ShellPage } from '#rarezaz/shell/desktop-shell.ts';

export type Handlers = {
  readonly [Channel in HostChannel]: (
    request: HostRequest<Channel>,
    sender: ShellPage,
  ) => HostReply<Channel> | Promise<HostReply<Channel>>;
};

/** The handlers of all channels whose name has one of these prefixes. */
export type HandlersOf<Area extends string> = Pick<Handlers, Extract<HostChannel, `${Area}.${string}`>>;

export const done: Done = { ok: true };
