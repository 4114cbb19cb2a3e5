import { defaultEnvSpec } from '#modules/apps/env-specs/env-specs.ts';
import type { EnvBuildStatus, EnvDescription } from '#rarezaz/shared/app-console.ts';
import { type Routes, withOwnApp } from '../http.ts';

/** Every app has the default environment, which needs no image build. */
export const ENVIRONMENT_ROUTES: Routes = {
  'GET /api/apps/:appId/env-spec': withOwnApp(
    ({ id, updatedAt }): EnvDescription => ({ envSpecId: `env-${id}`, updatedAt, ...defaultEnvSpec() }),
  ),
  'GET /api/apps/:appId/env-spec/build-status': withOwnApp((): EnvBuildStatus => ({ state: 'idle', driver: 'none' })),
};
