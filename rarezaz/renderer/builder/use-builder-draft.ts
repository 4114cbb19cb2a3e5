// The app that the Builder screen has open: its draft, and the host calls that keep the local preview in step with it.
import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import type { BuilderTurnEnd } from '#platform/builder-ui/chat/turn/builder-chat.ts';
import type { OpenedBuilder } from '#rarezaz/shared/builder.ts';
import type { AppAbility } from '#rarezaz/shared/installed-app.ts';
import { invokeHost, logFailure } from '#rarezaz/shared/invoke-host.ts';
import { type LoadedDraft, loadDraft } from './preview/load-draft.ts';

export interface BuilderDraft {
  readonly opened: OpenedBuilder;
  /** As the service sent it, not yet loaded. */
  readonly spec: unknown;
  /** From the last spec update. */
  readonly warnings: readonly string[];
  /** What the preview may not do, because the user hasn't allowed it. */
  readonly withheld: readonly AppAbility[];
  /** Each increment restarts the preview. */
  readonly previewCounter: number;
  /** Each increment is a new `builder.open`. */
  readonly openCounter: number;
  /** ISO 8601. */
  readonly syncedAt: string | undefined;
}

export interface DraftActions {
  /** Loads the draft from the service again, after a rollback. */
  reopen(): void;
  /** Like `reopen`, but rejects if that fails, and leaves the screen as it is. */
  reload(): Promise<void>;
  /** Keeps the earlier warnings unless new ones are given. */
  updateSpec(spec: unknown, warnings?: readonly string[]): void;
  /** Changes the newest draft, which may be newer than the one that the screen shows. Resolves once that is shown. */
  editSpec(edit: (spec: unknown) => unknown): Promise<void>;
  restartPreview(): void;
  /** Lets the user allow what is withheld. */
  askForRights(): Promise<void>;
  /** Copies the app's rows and assets from the service into the local preview. */
  syncFromCloud(): void;
  /** Loads what was lost with the stream of a turn that only the service's history could complete. */
  catchUpWithTurn(end: BuilderTurnEnd): void;
}

interface DraftResult {
  readonly draft: BuilderDraft | undefined;
  readonly loaded: LoadedDraft;
  /** Final: the chat was unmounted with it, and would come back with a stale history and its first prompt unsent. */
  readonly failure: string | undefined;
  readonly actions: DraftActions;
}

export function useBuilderDraft(appId: string, sessionId: string | undefined): DraftResult {
  const [draft, setDraft] = useState<BuilderDraft>();
  const [failure, setFailure] = useState<string>();
  const loaded = useMemo(() => loadDraft(draft?.spec), [draft?.spec]);
  // Opens and spec updates share one counter, so that a slow reply can't replace a newer draft.
  const latestRequest = useRef(0);
  const newestSpec = useRef<unknown>(undefined);
  const opening = useRef<Promise<unknown>>(undefined);

  const open = useCallback(async () => {
    const request = ++latestRequest.current;
    const reply = invokeHost('builder.open', { appId, sessionId });
    opening.current = reply;
    const opened = await reply;
    if (request !== latestRequest.current) return;
    newestSpec.current = opened.spec;
    setDraft(before => draftOf(opened, before));
  }, [appId, sessionId]);
  const reopen = useCallback(() => void open().catch((error: Error) => setFailure(error.message)), [open]);
  useEffect(reopen, [reopen]);

  const restartPreview = (patch?: Partial<BuilderDraft>) =>
    setDraft(before => before && { ...before, ...patch, previewCounter: before.previewCounter + 1 });

  async function updateSpec(spec: unknown, warnings?: readonly string[]): Promise<void> {
    const request = ++latestRequest.current;
    newestSpec.current = spec;
    // Install first: the restarted preview calls operations and reads collections that only the new draft declares.
    const reply = await invokeHost('builder.previewSpec', { appId, spec }).catch(logFailure('preview install'));
    if (request !== latestRequest.current) return;
    restartPreview({ spec, ...(reply && { withheld: reply.withheld }), ...(warnings && { warnings }) });
  }

  async function askForRights(): Promise<void> {
    const request = { appId, spec: newestSpec.current, mayAsk: true };
    const { withheld } = await invokeHost('builder.previewSpec', request);
    // After a "no", the preview runs on as it is.
    if (withheld.length === 0) restartPreview({ withheld });
  }

  async function editSpec(edit: (spec: unknown) => unknown): Promise<void> {
    // A rollback may be about to replace the draft.
    await Promise.allSettled([opening.current]);
    await updateSpec(edit(newestSpec.current));
  }

  const syncFromCloud = () =>
    invokeHost('builder.syncFromCloud', { appId }).then(
      () => restartPreview({ syncedAt: new Date().toISOString() }),
      logFailure('draft sync'),
    );

  function catchUpWithTurn({ outcome }: BuilderTurnEnd): void {
    if (outcome === 'reconciled') open().then(syncFromCloud, logFailure('draft reload'));
  }

  const actions: DraftActions = {
    reopen,
    reload: open,
    updateSpec: (spec, warnings) => void updateSpec(spec, warnings),
    editSpec,
    restartPreview: () => restartPreview(),
    askForRights,
    syncFromCloud: () => void syncFromCloud(),
    catchUpWithTurn,
  };
  return { draft, loaded, failure, actions };
}

const draftOf = (opened: OpenedBuilder, before: BuilderDraft | undefined): BuilderDraft => ({
  opened: hasOpenChat(before, opened) ? { ...opened, historyFailure: undefined } : opened,
  spec: opened.spec,
  warnings: [],
  withheld: opened.withheld,
  previewCounter: (before?.previewCounter ?? 0) + 1,
  openCounter: (before?.openCounter ?? 0) + 1,
  syncedAt: before?.syncedAt,
});

/** A chat that is already open has its history. */
const hasOpenChat = (before: BuilderDraft | undefined, { builderSession }: OpenedBuilder): boolean =>
  before?.opened.builderSession.id === builderSession.id && before.opened.historyFailure === undefined;
