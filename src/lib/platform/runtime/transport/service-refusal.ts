import { fieldAt } from '#base/records.ts';

/** An error response from the service. */
export interface ServiceRefusal {
  /** The service's error message, if any. */
  readonly error: string | undefined;
  readonly code: string | undefined;
  /** Undefined if the response was not JSON. */
  readonly body: unknown;
}

export async function readRefusal(response: Response): Promise<ServiceRefusal> {
  // A proxy's error page isn't JSON; the status still describes the failure.
  const body: unknown = await response.json().catch(() => undefined);
  const [error, code] = [fieldAt(body, 'error'), fieldAt(body, 'code')];
  return {
    error: typeof error === 'string' ? error : undefined,
    code: typeof code === 'string' ? code : undefined,
    body,
  };
}

/** Converts an error response to a turn request into a single "error" event. */
export async function refusedTurn(response: Response): Promise<{ type: 'error'; message: string }> {
  const { error, body } = await readRefusal(response);
  const status = `HTTP ${response.status}`;
  return { type: 'error', message: error || (body === undefined ? status : `${status} ${JSON.stringify(body)}`) };
}
