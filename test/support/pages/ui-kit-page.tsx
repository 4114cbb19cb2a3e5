// A page of controls of the host's pages, with what happened to them in `seen`.
import '#rarezaz/renderer/styles.css';
import { type ReactNode, useState } from 'react';
import { IntlProvider } from 'use-intl';
import en from '#messages/en.json' with { type: 'json' };
import { debugModeMenuItems, useDebugMode } from '#platform/ui-kit/controls/debug-mode.tsx';
import { DialogHost, useDialogs } from '#platform/ui-kit/controls/dialogs.tsx';
import { ShellButton } from '#platform/ui-kit/controls/shell-button.tsx';
import { ShellDropdownMenu } from '#platform/ui-kit/controls/shell-dropdown-menu.tsx';
import { PillToggleGroup } from '#platform/ui-kit/controls/shell-parts.tsx';
import { ErrorBoundary } from '#platform/ui-kit/error-boundary.tsx';
import { AppIcon } from '#platform/ui-kit/icons/app-icon.tsx';

export { FontStylesheets } from '#platform/ui-kit/font-stylesheets.tsx';

/**
 * Entries come in the order in which things happened: plain strings from clicks, answers from
 * dialogs, and a pair for a caught error. Nothing here empties it, so it outlasts a remount of
 * `Kit`.
 */
export const seen: unknown[] = [];

export const Kit = (): ReactNode => (
  <IntlProvider locale="en" messages={en}>
    <div data-shell-scheme="warm">
      <DialogHost>
        <Controls />
      </DialogHost>
    </div>
  </IntlProvider>
);

/**
 * Separate from `Kit` so that `useDialogs` is called beneath `DialogHost`. The dialog buttons add
 * to `seen` only once their dialog has been answered. The toggle group's value is fixed at `a`, so
 * choosing `Some` records `b` without moving the selection.
 */
function Controls(): ReactNode {
  const { confirm, askForText } = useDialogs();
  const isDebug = useDebugMode();
  // Never set back, so Save stays disabled after its first click until the page is mounted anew.
  const [isSaving, setIsSaving] = useState(false);
  const save = () => {
    seen.push('save');
    setIsSaving(true);
  };
  return (
    <>
      <ShellDropdownMenu
        trigger={button => <ShellButton {...button}>Menu</ShellButton>}
        items={[
          { kind: 'label', label: 'Apps' },
          { label: 'First', onSelect: () => seen.push('first') },
          { label: 'Blocked', disabled: true, onSelect: () => seen.push('blocked') },
          { kind: 'separator' },
          { label: 'Last', checked: true, onSelect: () => seen.push('last') },
          ...debugModeMenuItems(true, isDebug),
        ]}
      />
      <PillToggleGroup
        value="a"
        onChange={value => seen.push(value)}
        options={[
          { value: 'a', label: 'All' },
          { value: 'b', label: 'Some' },
        ]}
      />
      <ShellButton onClick={async () => seen.push(await confirm('Sure?'))}>Confirm</ShellButton>
      <ShellButton onClick={async () => seen.push(await confirm('Gone?', { isDangerous: true }))}>Delete</ShellButton>
      <ShellButton onClick={async () => seen.push(await askForText('Name:', 'Ada'))}>Ask</ShellButton>
      <ShellButton disabled={isSaving} onClick={save}>
        Save
      </ShellButton>
      <AppIcon name="  " />
      <ErrorBoundary
        onError={(error, stack) => seen.push([(error as Error).message, stack.includes('Fragile')])}
        fallback={({ resetError }) => (
          <ShellButton
            onClick={() => {
              // `Fragile` reads this when the boundary renders it again; still true, it would
              // throw once more and bring back the fallback.
              isBroken = false;
              resetError();
            }}
          >
            Retry
          </ShellButton>
        )}
      >
        <Fragile />
      </ErrorBoundary>
    </>
  );
}

/**
 * Kept outside React state because the boundary unmounts `Fragile` when it throws, and because
 * Retry, which is outside that component, must be able to clear it.
 */
let isBroken = false;

/**
 * `onError` looks for this function's name in the stack, so a break is recorded as `['broken',
 * true]`; renaming the function would change that.
 */
function Fragile(): ReactNode {
  const [, redraw] = useState(0);
  if (isBroken) throw new Error('broken');
  return (
    <ShellButton
      onClick={() => {
        isBroken = true;
        // Changing the variable renders nothing by itself. The redraw makes the error occur during
        // rendering, where a boundary catches it; one thrown in a click handler would pass it by.
        redraw(1);
      }}
    >
      Break
    </ShellButton>
  );
}
