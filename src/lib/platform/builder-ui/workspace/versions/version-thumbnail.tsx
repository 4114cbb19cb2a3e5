import type { ReactNode } from 'react';
import { publicBaseUrl } from '#platform/ui-kit/public-base-url.ts';

const BOX = { width: 96, height: 64 };
const PAGE_WIDTH = 480;
const SCALE = BOX.width / PAGE_WIDTH;

export interface VersionThumbnailProps {
  readonly appId: string;
  readonly versionId: string;
}

/** The service's preview page of a version, scaled down. */
export function VersionThumbnail({ appId, versionId }: VersionThumbnailProps): ReactNode {
  const path = `/preview/${encodeURIComponent(appId)}?v=${encodeURIComponent(versionId)}&w=${PAGE_WIDTH}`;
  return (
    <div inert style={BOX} className="shrink-0 overflow-hidden rounded-lg bg-shell-subtle">
      <iframe
        src={publicBaseUrl() + path}
        title={versionId}
        loading="lazy"
        scrolling="no"
        width={PAGE_WIDTH}
        height={BOX.height / SCALE}
        style={{ scale: SCALE }}
        className="max-w-none origin-top-left"
      />
    </div>
  );
}
