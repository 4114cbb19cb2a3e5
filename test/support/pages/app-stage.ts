import { localeMessages } from '#i18n/locale-messages.ts';
import type { ComponentNode } from '#platform/dsl/components/node.ts';
import { type AppSpec, AppSpecSchema } from '#platform/dsl/document/app-spec.ts';
import type { RunOperationRequest, SessionState } from '#platform/runtime/transport/transport.ts';
import type * as AppPage from './app-page.tsx';
import type { StagedAppProps } from './app-page.tsx';
import { openTestPage, type Tested, type TestPage } from './page.ts';

declare const window: { tested: Tested<typeof AppPage> };

/** A real browser page that runs apps, with the test standing in for the service. */
export interface AppStage extends TestPage {
  /** Runs an app in a session of its own, in place of the one before. */
  show(spec: Partial<AppSpec>, props?: Partial<StagedAppProps>): Promise<void>;
  /** The same for an app with one page. */
  showNodes(children: readonly ComponentNode[], state?: SessionState): Promise<void>;
  /** The state of the session shown. */
  state(): Promise<SessionState>;
  setState(path: string, value: unknown): Promise<void>;
  /** Writes state that the page shows, and returns the milliseconds until render and layout are done. */
  timeWrite(path: string, value: unknown): Promise<number>;
  /** What the apps have sent to their host. */
  received(): Promise<typeof AppPage.received>;
  /** Sends the app a host command, as a menu click does. */
  sendCommand(commandId: string): Promise<void>;
  /** Sets the service's base URL, as a host window does at start-up. */
  setServiceUrl(url: string): Promise<void>;
  /** The saved session states, oldest first. */
  readonly saved: SessionState[];
}

export interface ServiceCalls {
  runOperation?: (request: RunOperationRequest) => unknown;
}

export async function openAppStage({ runOperation = () => [] }: ServiceCalls = {}): Promise<AppStage> {
  const { page, close } = await openTestPage('app-page');
  const saved: SessionState[] = [];
  await page.route('**/api/run/operation', async route => {
    try {
      await route.fulfill({ json: { result: await runOperation(route.request().postDataJSON()) } });
    } catch (error) {
      await route.fulfill({ status: 422, json: { error: (error as Error).message } });
    }
  });
  await page.route('**/api/sessions/*/state', route => {
    saved.push(route.request().postDataJSON().state);
    return route.fulfill({ json: { ok: true } });
  });
  await page.route('**/api/agent/outcome?*', route => route.fulfill({ json: { outcomes: [] } }));

  let sessions = 0;
  const sessionId = () => `session-${sessions}`;
  const stage: AppStage = {
    page,
    close,
    saved,
    async show(spec, props) {
      sessions++;
      const uiLocale = props?.uiLocale ?? 'en';
      const messages = await localeMessages[uiLocale]();
      const whole = AppSpecSchema.parse({ version: '0.1', meta: { id: 'app', name: 'App' }, ...spec });
      await page.evaluate(
        props => {
          // The app before may have been scrolled.
          scrollTo(0, 0);
          window.tested.render(window.tested.createElement(window.tested.StagedApp, props));
        },
        { sessionId: sessionId(), ...props, spec: whole, uiLocale, messages },
      );
    },
    showNodes: (children, initialState) =>
      stage.show({ pages: { home: { type: 'Page', children: [...children] } } }, { initialState }),
    state: () => page.evaluate(id => window.tested.storeOf(id)?.state ?? {}, sessionId()),
    setState: (path, value) =>
      page.evaluate(([id, path, value]) => window.tested.storeOf(id)?.setState(path, value), [
        sessionId(),
        path,
        value,
      ] as const),
    timeWrite: (path, value) =>
      page.evaluate(
        async ([id, path, value]) => {
          const before = document.body.textContent;
          const start = performance.now();
          window.tested.storeOf(id)?.setState(path, value);
          // React has already queued its render as a microtask.
          await new Promise<void>(queueMicrotask);
          document.body.getBoundingClientRect();
          const duration = performance.now() - start;
          if (document.body.textContent === before) throw new Error('nothing was drawn again');
          return duration;
        },
        [sessionId(), path, value] as const,
      ),
    setServiceUrl: url => page.evaluate(url => window.tested.setPublicBaseUrl(url), url),
    received: () => page.evaluate(() => window.tested.received),
    sendCommand: commandId => page.evaluate(id => window.tested.sendCommand(id), commandId),
  };
  return stage;
}
