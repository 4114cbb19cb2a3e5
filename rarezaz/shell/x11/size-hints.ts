import type { WindowOptions } from '../desktop-shell.ts';
import { WM_NORMAL_HINTS, WM_SIZE_HINTS, type X11Connection } from './connection.ts';

/** The fields of WM_NORMAL_HINTS by position. */
export const SizeHint = { flags: 0, minWidth: 5, minHeight: 6, maxWidth: 7, maxHeight: 8 } as const;
const SIZE_HINT_COUNT = 18;

/** Which of those fields count. */
export const SizeHintFlag = { userPosition: 1, programPosition: 4, minSize: 16, maxSize: 32 } as const;

/** The first fields of _MOTIF_WM_HINTS, and the flag that says that `functions` counts. */
const MotifHint = { flags: 0, functions: 1 } as const;
const MOTIF_HINT_COUNT = 5;
const HAS_FUNCTIONS = 1;
/** What the title bar offers. */
const MotifFunction = { resize: 2, move: 4, minimize: 8, maximize: 16, close: 32 } as const;

/** Applies the size limits and allowed title-bar buttons from a window's options. `pixelRatio` converts its sizes. */
export async function limitWindow(
  connection: X11Connection,
  id: number,
  options: WindowOptions,
  pixelRatio: number,
): Promise<void> {
  const { width, height, minWidth = 0, minHeight = 0 } = options;
  const { resizable = true, minimizable = true, maximizable = true } = options;

  const { userPosition, minSize, maxSize } = SizeHintFlag;
  const sizes = await readFields(connection, id, WM_NORMAL_HINTS, SIZE_HINT_COUNT);
  // Without `userPosition`, the window manager repositions the window each time it is shown.
  sizes[SizeHint.flags] = (sizes[SizeHint.flags] ?? 0) | userPosition | minSize | (resizable ? 0 : maxSize);
  const inPixels = (length: number): number => Math.round(length * pixelRatio);
  sizes[SizeHint.minWidth] = inPixels(resizable ? minWidth : width);
  sizes[SizeHint.minHeight] = inPixels(resizable ? minHeight : height);
  if (!resizable) {
    sizes[SizeHint.maxWidth] = inPixels(width);
    sizes[SizeHint.maxHeight] = inPixels(height);
  }
  connection.client.ChangeProperty(0, id, WM_NORMAL_HINTS, WM_SIZE_HINTS, 32, [...sizes]);

  const motif = await connection.atom('_MOTIF_WM_HINTS');
  const hints = await readFields(connection, id, motif, MOTIF_HINT_COUNT);
  hints[MotifHint.flags] = (hints[MotifHint.flags] ?? 0) | HAS_FUNCTIONS;
  hints[MotifHint.functions] =
    MotifFunction.move |
    MotifFunction.close |
    (resizable ? MotifFunction.resize : 0) |
    (minimizable ? MotifFunction.minimize : 0) |
    (resizable && maximizable ? MotifFunction.maximize : 0);
  connection.client.ChangeProperty(0, id, motif, motif, 32, [...hints]);
}

/** Missing fields are 0. */
async function readFields(connection: X11Connection, id: number, property: number, count: number) {
  const fields = new Uint32Array(count);
  fields.set((await connection.uint32Property(id, property)).slice(0, count));
  return fields;
}
