import type { ActionDispatch } from '#app-renderer/context/component-props.ts';
import type { ActionList } from '#platform/dsl/primitives/actions.ts';
import { ON_CREATE_RAN } from '#platform/runtime/state/initial-state.ts';
import type { RuntimeStore } from '#platform/runtime/state/store.ts';

interface MountActions {
  /** Runs when a new session is first opened. */
  readonly sessionOnCreate: ActionList | undefined;
  /** The Builder's preview keeps its session, and also runs an `onCreate` that a later draft adds. */
  readonly isPreview: boolean;
  /** Runs once for each page and store. */
  readonly onMount: ActionList | undefined;
  readonly dispatch: ActionDispatch;
}

/** Runs the actions that are due when a page mounts for the first time. */
export async function runMountActions(
  store: RuntimeStore,
  page: string,
  { sessionOnCreate = [], isPreview, onMount, dispatch }: MountActions,
): Promise<void> {
  const { mountSuppressed, mountFiredPages, markMounted, state, setState } = store.getState();
  if (mountSuppressed || Object.hasOwn(mountFiredPages, page)) return;
  markMounted(page);
  try {
    const hasRun = state[ON_CREATE_RAN];
    if (isPreview ? !hasRun && sessionOnCreate.length > 0 : hasRun === false) {
      // Set first: actions that fail halfway must not run twice.
      setState(ON_CREATE_RAN, true);
      await dispatch(sessionOnCreate, undefined, { origin: 'mount' });
    }
    if (onMount?.length) await dispatch(onMount, undefined, { origin: 'mount' });
  } catch {
    // The dispatcher has reported the error. `onMount` is skipped when `onCreate` fails.
  }
}
