/*
 * Shows a dialog over the page while the node's `open` expression is truthy. The inner component
 * exists only during that time, so its Escape binding and focus trap come and go with it. The
 * backdrop, the close button and Escape share one `close`, which dispatches `onClose`. Nested
 * modals are hosted inside the dialog's own layer.
 */
import { type ReactNode, useEffect, useEffectEvent, useId, useRef } from 'react';
import { useTranslations } from 'use-intl';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { usePageScope } from '#app-renderer/context/page-scope.ts';
import { FocusTrap } from '#app-renderer/widgets/focus-trap.tsx';
import { Overlay, OverlayHost } from '#app-renderer/widgets/overlay.tsx';
import { renderChildren } from '#app-renderer/widgets/render-children.tsx';
import { evaluate } from '#platform/dsl/expression/evaluate.ts';
import { useRuntime, useScheduler } from '#platform/runtime/react/runtime-hooks.ts';

const WIDTHS = { sm: 'max-w-sm', md: 'max-w-md', lg: 'max-w-2xl' };

export function ModalComponent(props: ComponentRendererProps<'Modal'>): ReactNode {
  // Checked outside `OpenModal`, so closing unmounts it and runs the cleanup of its hooks.
  if (!evaluate(props.node.open, props.evalCtx)) return null;
  return (
    <Overlay>
      <OpenModal {...props} />
    </Overlay>
  );
}

function OpenModal({ node, dispatch, interpolate, renderChild }: ComponentRendererProps<'Modal'>): ReactNode {
  const { size = 'md', onClose, children } = node;
  // May come out empty even when the node has a title, for example when the state it reads is
  // missing. The heading is then left out and the dialog takes a translated name.
  const title = interpolate(node.title);
  const t = useTranslations();
  const { mode } = useRuntime();
  const { locale } = usePageScope();
  const id = useId();
  const panelRef = useRef<HTMLDivElement>(null);
  // Nothing is hidden here: the modal goes away only when the actions make `open` falsy. Without
  // `onClose`, Escape and a click on the backdrop do nothing.
  const close = () => {
    if (onClose) dispatch(onClose);
  };
  useEscapeKey(`modal:${id}:escape`, close);

  // The negative `tabIndex` lets a script focus the panel while keeping it out of the Tab order.
  const panel = (
    <div
      ref={panelRef}
      tabIndex={-1}
      className={`kivo-modal kivo-modal--${size} kivo-modal-in relative flex max-h-[85%] w-full flex-col overflow-hidden rounded-lg border border-border bg-background text-foreground shadow-xl outline-none ${WIDTHS[size]}`}
    >
      {(node.title || onClose) && (
        <div className="kivo-modal-head flex shrink-0 items-start justify-between gap-3 border-border border-b px-5 py-3">
          {title && <h2 className="line-clamp-3 min-w-0 py-0.5 font-semibold text-base">{title}</h2>}
          {onClose && (
            <button
              type="button"
              aria-label={t('common.close')}
              onClick={close}
              className="kivo-modal-close -mr-2 ml-auto size-7 shrink-0 rounded-md text-muted-foreground text-xl leading-none hover:bg-muted hover:text-foreground"
            >
              ×
            </button>
          )}
        </div>
      )}
      <div className="kivo-modal-body flex flex-col gap-4 overflow-y-auto p-5 -outline-offset-2">
        {renderChildren(children, renderChild)}
      </div>
    </div>
  );
  // Only `app` mode traps the focus; in other modes, such as a builder preview, it stays with the
  // surrounding screen.
  return (
    // Outside the page element, the layer takes over its language and its role as the size container.
    <div
      role="dialog"
      aria-modal="true"
      aria-label={title || t('runtime.modal.untitled')}
      lang={locale}
      className="@container fixed inset-0 z-50 flex items-center justify-center p-4"
    >
      <div
        aria-hidden="true"
        onClick={close}
        // Keeps the focus inside the panel.
        onMouseDown={event => event.preventDefault()}
        className="kivo-backdrop-in absolute inset-0 bg-foreground/40"
      />
      {/* A nested modal mounts one commit later this way, so it is on top even when both open at once. */}
      <OverlayHost>{mode === 'app' ? <FocusTrap panel={panelRef}>{panel}</FocusTrap> : panel}</OverlayHost>
    </div>
  );
}

/** Registers once: the scheduler gives the key to the latest binding, which must stay the latest modal's. */
function useEscapeKey(id: string, onEscape: () => void): void {
  const scheduler = useScheduler();
  // `onEscape` is a new function on each render. The effect event calls the latest one while the
  // registration, and with it the order among open modals, stays untouched.
  const fire = useEffectEvent(onEscape);
  useEffect(
    () =>
      scheduler.registerKey({
        id,
        keyCombo: 'escape',
        event: 'keydown',
        ignoreEditable: false,
        preventDefault: true,
        allowRepeat: false,
        fire: () => fire(),
      }),
    [scheduler, id],
  );
}
