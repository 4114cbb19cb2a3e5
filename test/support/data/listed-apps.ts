import { computeSpecRequirements } from '#platform/dsl/compatibility/requirements.ts';
import type { ListedCloudApp } from '#rarezaz/shared/cloud.ts';
import type { InstalledApp } from '#rarezaz/shared/installed-app.ts';

const common = (id: string) =>
  ({ id, name: id, description: null, target: 'rarezaz', updatedAt: '2026-01-01T00:00:00Z' }) as const;

/** An item of `apps.list`: a runnable desktop app from someone else's package. */
export const installedApp = (id: string, values: Partial<InstalledApp> = {}): InstalledApp => ({
  ...common(id),
  installedAt: '2026-01-01T00:00:00Z',
  source: 'package',
  author: null,
  verified: true,
  provenance: 'unreviewed',
  versionId: 'v1',
  requires: computeSpecRequirements({}),
  permissions: [],
  abilities: ['internet'],
  compatible: true,
  missing: [],
  minHostVersion: '1.0.0',
  revoked: false,
  updateAvailable: null,
  launcherPath: null,
  ...values,
});

/** An item of `cloud.apps.list`: a published desktop app. */
export const cloudApp = (id: string, values: Partial<ListedCloudApp> = {}): ListedCloudApp => ({
  ...common(id),
  publishedVersionId: 'v1',
  landingPath: `/apps/${id}`,
  landingUrl: `https://kivo.test/apps/${id}`,
  installed: false,
  installedVersionId: null,
  ...values,
});
