/** How far the host is with its own update. */
export type UpdateState =
  /** This host can't update itself as long as it runs. */
  | { readonly phase: 'unsupported'; readonly reason: UpdateUnsupportedReason }
  /** `checkedAt`: the last check that found nothing, an ISO 8601 text. */
  | { readonly phase: 'idle'; readonly checkedAt: string | null }
  | { readonly phase: 'checking' }
  | {
      readonly phase: 'downloading';
      readonly version: string;
      /** A whole number. */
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
