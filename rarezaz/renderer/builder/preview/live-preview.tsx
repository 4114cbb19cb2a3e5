import { type ReactNode, useMemo, useState } from 'react';
import { AppRunner } from '#app-renderer/app-runner.tsx';
import type { AppSpec } from '#platform/dsl/document/app-spec.ts';
import { mergeInitialState } from '#platform/runtime/state/initial-state.ts';
import { openOutside } from '#rarezaz/renderer/host/open-outside.ts';
import { createRarezazBridge } from '#rarezaz/renderer/host/rarezaz-bridge.ts';
import { createPreviewRuntimeTransport } from '#rarezaz/renderer/host/runtime-transport.ts';
import type { OpenedBuilder } from '#rarezaz/shared/builder.ts';
import { type PreviewAudience, previewFields, previewViewer, type ViewAs } from './view-as.ts';

interface LivePreviewProps {
  readonly opened: OpenedBuilder;
  readonly spec: AppSpec;
  readonly audience: PreviewAudience;
  readonly viewAs: ViewAs;
}

/** Runs the draft against the local runtime. Its transport is fixed at mount: key it by the identity it runs as. */
export function LivePreview({ opened, spec, audience, viewAs }: LivePreviewProps): ReactNode {
  const appId = opened.app.id;
  const [fixedProps] = useState(() => ({
    initialState: mergeInitialState(spec.session?.initialState ?? {}, opened.previewInitialState),
    transport: createPreviewRuntimeTransport(previewFields(viewAs, audience)),
    rarezazBridge: audience.isWebApp ? undefined : createRarezazBridge(appId),
  }));
  const viewer = useMemo(() => previewViewer(viewAs, audience, opened.viewer), [viewAs, audience, opened]);
  return (
    <AppRunner
      {...fixedProps}
      spec={spec}
      appId={appId}
      sessionId={opened.previewSessionId}
      navigate={openOutside}
      mode="builder-preview"
      viewer={viewer}
    />
  );
}
