// Decides which provider and model serve a Messages request, and rewrites its body to match.
import { unmarkModel } from '../rpc/long-context.ts';
import { debug } from './providers/debug.ts';
import type { ProxyProvider } from './providers/providers.ts';
import { type ProviderResolution, type SelectionOptions, trySelectForProxy } from './providers/selection.ts';
import {
  pinRequestDeviceId,
  proxyDeviceId,
  readRequestModel,
  remapRequestEffort,
  rewriteRequestModel,
} from './request-rewrite.ts';
import type { AgentLlmTokenScope } from './tokens/tokens.ts';

export interface Route {
  readonly provider: ProxyProvider;
  /** The rewritten body. Without one the request's own body is still unread. */
  readonly body?: string;
  /** A side call went to another provider than the turn's. */
  readonly isSmallProvider?: boolean;
}

export async function routeMessagesRequest(
  request: Request,
  scope: AgentLlmTokenScope,
  { provider, boundModel }: ProviderResolution,
  options: SelectionOptions,
): Promise<Route> {
  if (provider.model === '') return { provider };
  // A failover rebinds the token, but the client keeps asking for the model that its turn started with.
  const turnModels = [boundModel, scope.meterContext?.model ?? boundModel].map(unmarkModel);
  const servingModel = unmarkModel(provider.model);
  const isCustomGateway = provider.baseUrl !== '';
  if (!isCustomGateway && turnModels.every(model => model === servingModel)) return { provider };

  const { agentKind, sessionId } = scope;
  let body = await request.text();
  const requested = unmarkModel(readRequestModel(body) ?? '');
  const isMainTurn = requested !== '' && turnModels.includes(requested);
  if (isMainTurn && requested !== servingModel) {
    body = rewriteRequestModel(body, provider.model);
    debug('main-turn re-targeted after failover', { agentKind, requested, model: provider.model });
  }
  if (!isCustomGateway) return { provider, body };

  // A custom gateway has only one model. A request for any other is a side call, which goes to the pool's small provider.
  const isAuxiliary = requested !== '' && !isMainTurn;
  const target = (isAuxiliary && (await resolveSmallProvider(scope, options))) || provider;
  if (isAuxiliary) {
    body = rewriteRequestModel(body, target.model);
    const { id: providerId, model } = target;
    const crossProvider = providerId !== provider.id;
    debug('auxiliary model call re-targeted', { agentKind, requested, model, providerId, crossProvider });
  }
  body = pinRequestDeviceId(body, proxyDeviceId(agentKind, sessionId));
  if (target.effortMap) body = remapRequestEffort(body, target.effortMap);
  return { provider: target, body, isSmallProvider: target.id !== provider.id };
}

async function resolveSmallProvider({ agentKind, sessionId }: AgentLlmTokenScope, options: SelectionOptions) {
  const small = await trySelectForProxy({ kind: agentKind, sessionId, tier: 'basic' }, options);
  return small?.apiKey ? small : null;
}
