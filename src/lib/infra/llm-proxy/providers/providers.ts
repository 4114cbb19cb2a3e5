// A provider is a configured upstream endpoint with an API key, a wire protocol and one model.
import { eq } from 'drizzle-orm';
import { db } from '#infra/db/db.ts';
import { agentProviders } from '#infra/db/schema.ts';
import { getCnyPerUsd } from '#modules/credits/exchange-rate.ts';
import { legacyUsdPricing, type PricingModel, parsePricingJson, pricingToUsd } from '#modules/credits/pricing.ts';
import { type EffortMapping, parseEffortMap } from './effort.ts';
import { decryptProviderKey } from './key-cipher.ts';

/**
 * Derived from the table, so a changed column shows up here as a type error wherever it no longer
 * fits.
 */
export type ProviderRow = typeof agentProviders.$inferSelect;
export type ProviderPool = ProviderRow['scope'];
export type ProviderProtocol = ProviderRow['protocol'];

export interface SelectedProvider
  extends Pick<
    ProviderRow,
    'id' | 'label' | 'protocol' | 'model' | 'tier' | 'supportsWebSearch' | 'autoCompactWindow'
  > {
  /** Decrypted: never log it. */
  readonly apiKey: string;
  /** Empty for the Anthropic API's public endpoint. */
  readonly baseUrl: string;
  /**
   * Null if the stored mapping is invalid or maps nothing.
   */
  readonly effortMap: EffortMapping | null;
}

export interface ProxyProvider extends SelectedProvider {
  /** In US dollars. */
  readonly pricing: PricingModel;
}

const PROVIDER_PROTOCOLS = agentProviders.protocol.enumValues;

/**
 * Checks the value at run time, because the column's type doesn't prove what is stored. An unknown
 * protocol is treated as "anthropic".
 */
const coerceProviderProtocol = (stored: string): ProviderProtocol =>
  PROVIDER_PROTOCOLS.find(protocol => protocol === stored) ?? 'anthropic';

export const getProvider = async (id: string): Promise<ProviderRow | null> =>
  (await db.select().from(agentProviders).where(eq(agentProviders.id, id)).get()) ?? null;

/**
 * Throws if the stored key could be an encrypted blob but the configured secret isn't the Base64
 * of 32 bytes. Without a secret, the stored key is used as it stands.
 */
export function toSelected(row: ProviderRow): SelectedProvider {
  const { id, label, baseUrl, model, tier, supportsWebSearch, autoCompactWindow } = row;
  return {
    id,
    label,
    apiKey: decryptProviderKey(row.apiKey),
    baseUrl,
    protocol: coerceProviderProtocol(row.protocol),
    model,
    tier,
    effortMap: parseEffortMap(row.effortMap),
    supportsWebSearch,
    autoCompactWindow,
  };
}

/**
 * Falls back to the row's older price columns when its pricing JSON yields nothing.
 */
const providerPricingModel = (row: ProviderRow): PricingModel => parsePricingJson(row.pricing) ?? legacyUsdPricing(row);

/**
 * Waits for the exchange rate on each call, whatever currency the row uses, which is why pricing
 * is kept out of the synchronous `toSelected`.
 */
export const toProxyProvider = async (row: ProviderRow): Promise<ProxyProvider> => ({
  ...toSelected(row),
  pricing: pricingToUsd(providerPricingModel(row), await getCnyPerUsd()),
});

export async function getProviderForProxy(id: string): Promise<ProxyProvider | null> {
  const row = await getProvider(id);
  // An unknown id gives null without decrypting a key or asking for the rate.
  return row && toProxyProvider(row);
}
