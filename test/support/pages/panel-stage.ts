// Runs the Builder's panels in a real browser against the demo service, through the host's cloud proxy.
import type { Locator, Page } from 'playwright-core';
import { type Handler, refuse } from '#demo-service/http.ts';
import type { ServiceApp } from '#demo-service/service-state.ts';
import { localeMessages } from '#i18n/locale-messages.ts';
import type { UiLocale } from '#i18n/locales.ts';
import { proxyCloudRequest } from '#rarezaz/main/cloud/cloud-proxy.ts';
import { CloudConnection } from '#rarezaz/main/cloud/connection.ts';
import type { AppWorkspace } from '#rarezaz/shared/app-console.ts';
import { CloudService, dropConnection } from '#test/fakes/cloud-service.ts';
import { openTestPage, stopClock, type Tested, type TestPage } from './page.ts';
import type * as PanelsPage from './panels-page.tsx';

declare const window: { tested: Tested<typeof PanelsPage> };

/** The page's clock is paused, and its time zone is UTC-5. */
export class PanelStage {
  readonly service: CloudService;
  readonly page: Page;
  /** The app that the helpers below refer to. */
  app!: ServiceApp;
  readonly #opened: TestPage;
  readonly #cloud: CloudConnection;
  #apps = 0;

  private constructor(service: CloudService, opened: TestPage) {
    this.service = service;
    this.page = opened.page;
    this.#opened = opened;
    this.#cloud = new CloudConnection(service.url, undefined, service.issueToken());
  }

  static async start(): Promise<PanelStage> {
    const stage = new PanelStage(await CloudService.start(), await openTestPage('panels-page'));
    const { page } = stage;
    await page.exposeFunction('proxyCloudRequest', proxyCloudRequest.bind(null, stage.#cloud));
    const devtools = await page.context().newCDPSession(page);
    await devtools.send('Emulation.setTimezoneOverride', { timezoneId: 'America/Bogota' });
    await stopClock(page);
    return stage;
  }

  async close(): Promise<void> {
    await this.#opened.close();
    await this.service.close();
  }

  /** Starts afresh with one new published app. Its id needs URI encoding. */
  async addApp(document: object = {}): Promise<ServiceApp> {
    await this.unmount();
    await this.page.evaluate(() => Object.assign(window.tested.observed, { callbacks: [], clipboard: '' }));
    this.service.apps.clear();
    const meta = { id: `app#${++this.#apps}`, name: 'Repair desk' };
    const spec = { version: '0.1', meta, pages: { main: { type: 'Page', children: [] } }, ...document };
    this.app = this.service.addApp(spec, { isPublished: true });
    return this.app;
  }

  /** Renders a panel. One that is already shown keeps its state. */
  async show<Name extends PanelsPage.PanelName>(
    name: Name,
    props: PanelsPage.PanelProps<Name>,
    locale: UiLocale = 'en',
  ): Promise<void> {
    const json = JSON.stringify({ name, props, locale, messages: await localeMessages[locale]() });
    await this.page.evaluate(json => {
      const { createElement, render, PanelPage } = window.tested;
      render(createElement(PanelPage, JSON.parse(json)));
    }, json);
  }

  unmount(): Promise<void> {
    return this.page.evaluate(() => window.tested.render(null));
  }

  observed(): Promise<typeof PanelsPage.observed> {
    return this.page.evaluate(() => window.tested.observed);
  }

  workspace(): Promise<AppWorkspace> {
    return this.#cloud.json(this.#path('/workspace')) as Promise<AppWorkspace>;
  }

  /** The JSON bodies of the app's requests with this method and path, oldest first. */
  sent(method: string, path = ''): unknown[] {
    return this.service.calls
      .filter(call => call.method === method && call.url.pathname === this.#path(path))
      .map(call => (call.headers.get('content-type') === 'application/json' ? call.json() : undefined));
  }

  /** Overrides the next request to the app's path, whatever its method. By default it fails with a 500. */
  answerOnce(path: string, handler: Handler = () => refuse(500, 'Internal error')): void {
    const fullPath = this.#path(path);
    this.service.answerWith(fullPath, (call, service) => {
      this.service.answerWith(fullPath);
      return handler(call, service);
    });
  }

  /** The service carries out the next request to the path, but its reply is lost, or replaced by a gateway's. */
  loseReply(path: string, answer: Handler = dropConnection): void {
    this.answerOnce(path, async (call, service) => {
      const { method, url, headers, body } = call;
      await fetch(`${this.service.url}${url.pathname}`, {
        method,
        headers: ['authorization', 'content-type'].map(name => [name, headers.get(name) ?? '']),
        body: new Uint8Array(body),
      });
      return answer(call, service);
    });
  }

  /** Holds back the next request to the path until `fail` answers it with a 500. */
  failLater(path: string, code?: string): { readonly arrived: Promise<void>; readonly fail: () => void } {
    const arrival = Promise.withResolvers<void>();
    const reply = Promise.withResolvers<Response>();
    this.answerOnce(path, () => {
      arrival.resolve();
      return reply.promise;
    });
    return { arrived: arrival.promise, fail: () => reply.resolve(refuse(500, 'Internal error', code)) };
  }

  button(name: string, within: Page | Locator = this.page): Locator {
    return within.getByRole('button', { name, exact: true });
  }

  /** Waits until the text is on the page. */
  shows(text: string, within: Page | Locator = this.page): Promise<void> {
    return within.getByText(text, { exact: true }).waitFor();
  }

  #path(path: string): string {
    return `/api/apps/${encodeURIComponent(this.app.id)}${path}`;
  }
}
