import x11 from 'x11';
import { WINDOW, WM_TRANSIENT_FOR, X11Connection } from './connection.ts';

const { PropertyChange, SubstructureNotify } = x11.eventMask;

/** Ties dialogs to a window until it is closed. */
export interface DialogTies {
  /** Takes the process of a helper program that has just started. */
  readonly add: (pid: number) => void;
  readonly close: () => void;
}

/**
 * Keeps the dialogs of helper programs in front of one of our windows, and behind what is in front of it. The programs
 * can't do so themselves, and once a dialog has appeared, it is too late.
 */
export async function openDialogTies(parent: number): Promise<DialogTies | undefined> {
  const connection = await X11Connection.open();
  if (!connection) return undefined;
  const { client, root } = connection;
  const pids = new Set<number | undefined>();
  const tie = async (id: number) => {
    const { pid, transientFor } = await connection.relations(id);
    if (pids.has(pid) && !transientFor) client.ChangeProperty(0, id, WM_TRANSIENT_FOR, WINDOW, 32, [parent]);
  };
  connection.onWindowEvent((name, id) => {
    if (name === 'CreateNotify') client.ChangeWindowAttributes(id, { eventMask: PropertyChange });
    if (name === 'CreateNotify' || name === 'PropertyNotify') void tie(id);
  });
  client.ChangeWindowAttributes(root, { eventMask: SubstructureNotify });
  return { add: pid => void pids.add(pid), close: () => connection.close() };
}
