import { DATABASE_DAMAGED } from '#infra/db/statement-errors.ts';
import type { HostChannel, HostReply } from '#rarezaz/shared/api.ts';
import type { ShellPage } from '#rarezaz/shell/desktop-shell.ts';
import type { HostContext } from '../context.ts';
import { failure, RouteError } from '../errors.ts';
import { makeT } from '../i18n.ts';
import { rememberDamage } from '../runtime/lost-data.ts';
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
    const ipc = failure(error, makeT(context.locale));
    if (ipc.code === DATABASE_DAMAGED) rememberDamage(context.runtime.dataDir);
    throw Object.assign(new Error(ipc.message, { cause: error }), { ipc });
  }
}
