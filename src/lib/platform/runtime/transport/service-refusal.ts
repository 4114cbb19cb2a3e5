import { fieldAt } from '#base/records.ts';

/** What the service says of a call that it did not serve. */
export interface ServiceRefusal {
  /** The service's own words, where it gave any. */
  readonly error: string | undefined;
  readonly code: string | undefined;
  /** Undefined when the answer was no JSON. */
  readonly body: unknown;
}

export async function readRefusal(response: Response): Promise<ServiceRefusal> {
  const body: unknown = await response.json().catch(() => undefined);
  const [error, code] = [fieldAt(body, 'error'), fieldAt(body, 'code')];
  return {
    error: typeof error === 'string' ? error : undefined,
    code: typeof code === 'string' ? code : undefined,
    body,
  };
}

/** The one event as which a page sees an agent's turn that was refused. */
export async function refusedTurn(response: Response): Promise<{ type: 'error'; message: string }> {
  const { error, body } = await readRefusal(response);
  const status = `HTTP ${response.status}`;
  return { type: 'error', message: error || (body === undefined ? status : `${status} ${JSON.stringify(body)}`) };
}
