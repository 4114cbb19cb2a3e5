import type { HostChannel, HostReply } from '#rarezaz/shared/api.ts';
import type { ShellPage } from '#rarezaz/shell/desktop-shell.ts';
import type { HostContext } from '../context.ts';
import { failure, RouteError } from '../errors.ts';
import { appHandlers } from './app-handlers.ts';
import { mayCall } from './channel-access.ts';
import { cloudHandlers } from './cloud-handlers.ts';
import { desktopHandlers } from './desktop-handlers.ts';
import type { Handlers } from './handlers.ts';
import { parseRequest } from './request-schemas.ts';
import { runtimeHandlers } from './runtime-handlers.ts';

/** Registers a handler for every IPC channel. */
export function registerIpc(context: HostContext): void {
  const handlers: Handlers = {
    ...desktopHandlers(context),
    ...appHandlers(context),
    ...runtimeHandlers(context),
    ...cloudHandlers(context),
  };
  for (const channel of Object.keys(handlers) as HostChannel[]) {
    context.shell.handle(channel, (sender, request) => answer(context, handlers, channel, request, sender));
  }
  context.shell.onQuit(() => context.streams.cancelAll());
}

async function answer<Channel extends HostChannel>(
  context: HostContext,
  handlers: Handlers,
  channel: Channel,
  rawRequest: unknown,
  sender: ShellPage,
): Promise<HostReply<Channel>> {
  try {
    const request = parseRequest(channel, rawRequest);
    if (!(await mayCall(context, sender, channel, request))) {
      throw new RouteError(`${channel}: not open to this window`, 403, 'forbidden');
    }
    return await handlers[channel](request, sender);
  } catch (error) {
    const message = Error.isError(error) ? error.message : 'error';
    throw Object.assign(new Error(message, { cause: error }), { ipc: failure(error) });
  }
}
