import { useEffect, useEffectEvent, useMemo } from 'react';
import { pickLocalized } from '#i18n/localized.ts';
import { type AppRarezaz, resolveSessionsMode } from '#platform/dsl/document/rarezaz.ts';
import { evaluate } from '#platform/dsl/expression/evaluate.ts';
import { interpolate } from '#platform/dsl/expression/templates.ts';
import type { ActionList } from '#platform/dsl/primitives/actions.ts';
import { useEvalContext, useRuntime } from '#platform/runtime/react/runtime-hooks.ts';
import { useAppLocale } from '../context/app-locale.ts';
import { useActionDispatch } from '../context/use-action-dispatch.ts';
import type { RarezazBridge } from './rarezaz-bridge.ts';
import { buildRarezazModel } from './rarezaz-model.ts';

interface RarezazBridgeSyncProps {
  readonly bridge: RarezazBridge;
  readonly rarezaz: AppRarezaz | undefined;
  readonly sessionMode: string | undefined;
}

/** Keeps the host's menus, tray, shortcuts and badge in sync with the app, and runs the commands chosen there. */
export function RarezazBridgeSync({ bridge, rarezaz, sessionMode }: RarezazBridgeSyncProps): null {
  const evalCtx = useEvalContext();
  const { locale, defaultLocale } = useAppLocale();
  const dispatch = useActionDispatch(evalCtx);
  const { model, commands } = useMemo(
    () =>
      buildRarezazModel(rarezaz, {
        localize: text => pickLocalized(text, locale ?? defaultLocale, defaultLocale),
        evaluate: expression => evaluate(expression, evalCtx),
        interpolate: template => interpolate(template, evalCtx),
      }),
    [rarezaz, evalCtx, locale, defaultLocale],
  );

  const { pages } = useRuntime();
  const opensPage = (actions: ActionList) => actions.some(each => each.type === 'navigate' && pages.includes(each.to));
  const showsWindow = [...commands].flatMap(([id, actions]) => (opensPage(actions) ? id : []));
  // The model is rebuilt on every session change, so compare its JSON to publish only real changes.
  const sessions = resolveSessionsMode(rarezaz, sessionMode);
  const text = JSON.stringify({ ...model, sessions, ...(showsWindow.length > 0 && { showsWindow }) });
  useEffect(() => {
    bridge.publish(JSON.parse(text));
  }, [bridge, text]);

  const run = useEffectEvent((commandId: string) => {
    const actions = commands.get(commandId);
    if (actions) dispatch(actions);
  });
  useEffect(() => bridge.onCommand(commandId => run(commandId)), [bridge]);
  return null;
}
