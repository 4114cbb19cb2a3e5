// The file dialogs that apps open.

interface DialogTime {
  /** In earlier dialogs. */
  pastMs: number;
  openedAt: number | undefined;
}

/** By app. */
const times = new Map<string, DialogTime>();

/** While the app has a dialog open, another one counts as cancelled, so that no app can fill the screen. */
export async function showOneDialog(appId: string, show: () => Promise<readonly string[]>): Promise<readonly string[]> {
  const time = times.getOrInsertComputed(appId, () => ({ pastMs: 0, openedAt: undefined }));
  if (time.openedAt !== undefined) return [];
  const openedAt = performance.now();
  time.openedAt = openedAt;
  try {
    return await show();
  } finally {
    time.pastMs += performance.now() - openedAt;
    time.openedAt = undefined;
  }
}

/** How long the user has spent in the app's dialogs so far. */
export function dialogMs(appId: string): number {
  const { pastMs = 0, openedAt } = times.get(appId) ?? {};
  return openedAt === undefined ? pastMs : pastMs + performance.now() - openedAt;
}
