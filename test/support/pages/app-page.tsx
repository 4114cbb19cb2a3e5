// The page side of `openAppStage`.
import '#rarezaz/renderer/styles.css';
import type { ReactNode } from 'react';
import { IntlProvider } from 'use-intl';
import { AppRunner, type AppRunnerProps } from '#app-renderer/app-runner.tsx';
import type { RarezazBridge } from '#app-renderer/host/rarezaz-bridge.ts';
import { type SessionRuntime, SessionRuntimeCacheContext } from '#app-renderer/session/session-runtime.ts';
import { PageRootRenderer } from '#app-renderer/tree/node-renderer.tsx';
import type { MessageCatalog } from '#i18n/locale-messages.ts';
import type { UiLocale } from '#i18n/locales.ts';
import type { ComponentNode } from '#platform/dsl/components/node.ts';
import {
  RuntimeContext,
  type RuntimeInfo,
  useRuntime,
  useRuntimeStore,
} from '#platform/runtime/react/runtime-hooks.ts';
import { guardInput } from '#rarezaz/renderer/guard-input.ts';
import type { RarezazIntegrationModel } from '#rarezaz/shared/integration-model.ts';

export { setPublicBaseUrl } from '#platform/ui-kit/public-base-url.ts';

export interface StagedAppProps extends Omit<AppRunnerProps, 'appId'> {
  readonly uiLocale: UiLocale;
  readonly messages: MessageCatalog;
  readonly overridden?: OverriddenProps;
}

/** A node above the page, with runtime values that `AppRunner` never gives. */
interface OverriddenProps {
  readonly node: ComponentNode;
  readonly runtime: Partial<Pick<RuntimeInfo, 'readOnly' | 'sessionId'>>;
}

// As in a host window.
guardInput();

const sessions = new Map<string, SessionRuntime>();
const cache = {
  getOrCreate(sessionId: string, create: () => SessionRuntime) {
    const runtime = sessions.get(sessionId) ?? create();
    sessions.set(sessionId, runtime);
    return runtime;
  },
};

export const storeOf = (sessionId: string) => sessions.get(sessionId)?.store.getState();

/** What apps sent to their host: navigation targets and integration models. */
export const received = { targets: [] as string[], models: [] as RarezazIntegrationModel[] };

const commandListeners = new Set<(commandId: string) => void>();
export const sendCommand = (commandId: string) => {
  for (const listener of commandListeners) listener(commandId);
};

const bridge: RarezazBridge = {
  publish: model => void received.models.push(model),
  onCommand(listener) {
    commandListeners.add(listener);
    return () => commandListeners.delete(listener);
  },
};

/** Throws while rendering when the session state says so. */
function ThrowOnDemand(): ReactNode {
  if (useRuntimeStore(({ state }) => state.shouldThrow)) throw new Error('render failed');
  return null;
}

function Overridden({ node, runtime }: OverriddenProps): ReactNode {
  return (
    <RuntimeContext value={{ ...useRuntime(), ...runtime }}>
      <PageRootRenderer node={node} />
    </RuntimeContext>
  );
}

export function StagedApp({ uiLocale, messages, overridden, ...props }: StagedAppProps): ReactNode {
  return (
    <IntlProvider locale={uiLocale} messages={messages} timeZone="UTC">
      <SessionRuntimeCacheContext value={cache}>
        <AppRunner
          key={props.sessionId}
          appId="app"
          navigate={target => void received.targets.push(target)}
          rarezazBridge={bridge}
          versionBanner={overridden ? <Overridden {...overridden} /> : <ThrowOnDemand />}
          {...props}
        />
      </SessionRuntimeCacheContext>
    </IntlProvider>
  );
}
