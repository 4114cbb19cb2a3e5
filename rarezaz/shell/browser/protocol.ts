/** The subset of the DevTools protocol that the shell uses. */

export interface TargetInfo {
  readonly targetId: string;
  readonly type: string;
  readonly url: string;
}

export interface ExecutionContext {
  readonly id: number;
  /** Unlike `id`, kept when the browser restores a document from its back/forward cache. */
  readonly uniqueId: string;
  readonly origin: string;
  readonly name: string;
  readonly auxData: { readonly isDefault: boolean; readonly frameId: string };
}

export interface PausedRequest {
  readonly requestId: string;
  readonly frameId: string;
  readonly resourceType: string;
  readonly request: {
    readonly url: string;
    readonly method: string;
    readonly headers: Readonly<Record<string, string>>;
  };
  /** Present once the response has arrived. */
  readonly responseStatusCode?: number;
  readonly responseHeaders?: readonly { readonly name: string; readonly value: string }[];
}

export interface FrameBounds {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
  readonly windowState: 'normal' | 'minimized' | 'maximized' | 'fullscreen';
}

export interface ScreenInfo {
  /** The area without the desktop's panels. */
  readonly availLeft: number;
  readonly availTop: number;
  readonly availWidth: number;
  readonly availHeight: number;
  readonly devicePixelRatio: number;
  readonly isPrimary: boolean;
}

export interface RemoteValue {
  readonly result: { readonly value?: unknown; readonly objectId?: string };
  readonly exceptionDetails?: { readonly text: string; readonly exception?: { readonly description?: string } };
}

/** The events that the shell handles. */
export interface ProtocolEvents {
  'Target.attachedToTarget': { readonly sessionId: string; readonly targetInfo: TargetInfo };
  'Target.detachedFromTarget': { readonly sessionId: string };
  'Target.targetCrashed': { readonly targetId: string; readonly status: string; readonly errorCode: number };
  'Fetch.requestPaused': PausedRequest;
  'Runtime.executionContextCreated': { readonly context: ExecutionContext };
  'Runtime.executionContextDestroyed': { readonly executionContextId: number };
  'Runtime.executionContextsCleared': object;
  'Runtime.consoleAPICalled': {
    readonly type: string;
    readonly args: readonly { readonly value?: unknown; readonly description?: string }[];
    readonly executionContextId: number;
  };
  'Runtime.exceptionThrown': {
    readonly exceptionDetails: {
      readonly text: string;
      readonly exception?: { readonly description?: string };
      readonly executionContextId?: number;
    };
  };
  'Runtime.bindingCalled': { readonly name: string; readonly payload: string; readonly executionContextId: number };
  'Page.loadEventFired': object;
  'Page.frameStoppedLoading': { readonly frameId: string };
  'Page.windowOpen': { readonly url: string; readonly userGesture: boolean };
}
