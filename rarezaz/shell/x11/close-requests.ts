import { promisify } from 'node:util';
import { X11Connection } from './connection.ts';

const CLIENT_MESSAGE = 33;
const EVENT_BYTES = 32;

/**
 * Calls `onRequest` whenever the window manager asks the program of that window to close one of its windows. Only that
 * program gets such a message, so the X server has to record them. Where it can't, nothing is ever called.
 */
export async function watchCloseRequests(window: number, onRequest: (window: number) => void): Promise<() => void> {
  // Recording takes up a whole connection.
  const connection = await X11Connection.open();
  if (!connection) return () => {};
  const { client, atom } = connection;
  try {
    const record = await promisify(client.require.bind(client))('record');
    const [protocols, deleteWindow] = await Promise.all([atom('WM_PROTOCOLS'), atom('WM_DELETE_WINDOW')]);
    const context = client.AllocID();
    record.CreateContext(context, 0, [window], [{ deliveredEvents: { first: CLIENT_MESSAGE, last: CLIENT_MESSAGE } }]);
    const onData = ({ data }: { readonly data: Buffer }) => {
      for (let at = 0; at + EVENT_BYTES <= data.length; at += EVENT_BYTES) {
        const [target = 0, type, protocol] = [4, 8, 12].map(offset => data.readUInt32LE(at + offset));
        if (type === protocols && protocol === deleteWindow) onRequest(target);
      }
    };
    record.EnableContext(context, onData, () => {});
  } catch {
    connection.close();
  }
  return () => connection.close();
}
