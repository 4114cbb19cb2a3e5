import type { OpenedBuilder } from '#rarezaz/shared/builder.ts';
import { notAvailable } from '../errors.ts';

export async function openBuilder(_appId: string, _sessionId?: string): Promise<OpenedBuilder> {
  throw notAvailable('the Builder');
}

/** Copies the app's data and assets from the service into its preview here. */
export async function syncBuilderPreview(_appId: string): Promise<{ collections: number; assets: number }> {
  throw notAvailable('the Builder');
}
