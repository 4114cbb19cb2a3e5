// The platform operations that a host forwards to the service.
import { randomUUID } from 'node:crypto';
import { ownField } from '#base/records.ts';
import { invokeUnlogged } from '#platform/operations/invoke.ts';
import type { AiStreamRequest } from '#platform/runtime/transport/transport.ts';
import { checkParams } from '../check-params.ts';
import { type Routes, refuse, refuseWithoutAi, signedIn, turnResponse, withScripts } from '../http.ts';

/**
 * The body that a host sends; `params` may be left out and then counts as an empty object.
 */
interface OperationCall {
  readonly appId: string;
  readonly operation: string;
  readonly params?: Record<string, unknown>;
}

export const OPERATION_ROUTES: Routes = {
  'POST /api/run/operation': signedIn(async (call, service) => {
    const { operation, params = {}, appId } = call.json<OperationCall>();
    // The check comes before the operation is chosen, and both ways of running one get its result
    // instead of the raw parameters.
    const checked = checkParams(operation, params);
    // The real handler refuses it: a forwarded call never belongs to a scheduled run.
    if (operation === 'platform.notify.owner')
      return { result: await invokeUnlogged(operation, checked, { tenantId: call.user?.id ?? '', appId }) };
    // A script is looked up before the name's prefix is examined. Without scripts,
    // `platform.ai.generate` therefore ends in the AI refusal and `platform.geo.geocode` in the
    // 501.
    const run = ownField(service.scripts?.operations, operation);
    if (run) return { result: await run(checked, appId, service) };
    if (operation.startsWith('platform.ai.')) return refuseWithoutAi();
    return refuse(501, `The demo service cannot run ${operation}.`, 'not_available');
  }),
  'POST /api/run/ai/stream': withScripts((scripts, call, service) => {
    const request = call.json<AiStreamRequest>();
    // Called for the check alone: the result is dropped, and the script gets the request as it was
    // sent.
    checkParams('platform.ai.generate', request.params);
    // The random key gives each stream a turn of its own, so two streams never replace each other.
    return turnResponse(service.startTurn(`ai ${randomUUID()}`, scripts.ai(request, service)));
  }),
  'POST /api/rarezaz/name-session': signedIn((call, { scripts }) => {
    // Without scripts, or when the script returns an empty name, the answer is `skip`.
    const name = scripts?.sessionName(call.json<{ contextText: string }>().contextText);
    return name ? { outcome: 'named', name } : { outcome: 'skip' };
  }),
};
