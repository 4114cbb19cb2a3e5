import { type KeyboardEvent, useMemo } from 'react';

/** Some IMEs fire `compositionend` just before the `keydown` of the Enter that confirmed the text. */
const SETTLE_MS = 100;
/** The `keyCode` that browsers report for every key during IME composition. */
const COMPOSING_KEY_CODE = 229;

export interface ImeSafeEnter {
  /** Spread these on the input or textarea. */
  readonly compositionProps: {
    readonly onCompositionStart: () => void;
    readonly onCompositionEnd: (event: { readonly timeStamp: number }) => void;
  };
  /** True for a plain Enter; false for Shift+Enter and for the Enter that confirms an IME candidate. */
  readonly isSubmitEnter: (event: KeyboardEvent) => boolean;
}

/** Lets Enter submit a text box without submitting half-composed Chinese or Japanese input. */
export const useImeSafeEnter = (): ImeSafeEnter => useMemo(createImeSafeEnter, []);

/** The hook's logic without React. Holds the composition state of one text box. */
export function createImeSafeEnter(): ImeSafeEnter {
  let isComposing = false;
  let endedAt = Number.NEGATIVE_INFINITY;
  return {
    compositionProps: {
      onCompositionStart() {
        isComposing = true;
      },
      onCompositionEnd({ timeStamp }) {
        endedAt = timeStamp;
        // The confirming `keydown` may follow in the same event loop turn.
        setTimeout(() => {
          isComposing = false;
        }, 0);
      },
    },
    isSubmitEnter: ({ key, shiftKey, nativeEvent, timeStamp }) =>
      key === 'Enter' &&
      !shiftKey &&
      !isComposing &&
      !nativeEvent.isComposing &&
      nativeEvent.keyCode !== COMPOSING_KEY_CODE &&
      timeStamp - endedAt > SETTLE_MS,
  };
}
