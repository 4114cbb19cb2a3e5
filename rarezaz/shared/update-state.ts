/** The state of the host's self-update. */
export type UpdateState =
  /** This process can't self-update; the phase never changes. */
  | { readonly phase: 'unsupported'; readonly reason: UpdateUnsupportedReason }
  /** `checkedAt`: the ISO 8601 time of the last check that found no update. */
  | { readonly phase: 'idle'; readonly checkedAt: string | null }
  | { readonly phase: 'checking' }
  | {
      readonly phase: 'downloading';
      readonly version: string;
      /** An integer. */
      readonly percent: number;
      readonly transferred: number;
      /** 0 until known. */
      readonly total: number;
      readonly bytesPerSecond: number;
    }
  /** Installs on request, or when the host quits. */
  | { readonly phase: 'ready'; readonly version: string }
  | { readonly phase: 'error'; readonly message: string };

export type UpdateUnsupportedReason = 'unpackaged' | 'move-to-applications' | 'platform';
