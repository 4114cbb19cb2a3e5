import { type KeyboardEvent, useMemo } from 'react';

/** Some input methods end a composition just before the key press that confirmed it. */
const SETTLE_MS = 100;
/** The key code that browsers report for every key while an input method composes. */
const COMPOSING_KEY_CODE = 229;

export interface ImeSafeEnter {
  /** Go to the text box. */
  readonly compositionProps: {
    readonly onCompositionStart: () => void;
    readonly onCompositionEnd: (event: { readonly timeStamp: number }) => void;
  };
  /** Whether this press of a key sends the text, rather than confirming a word that is still being composed. */
  readonly isSubmitEnter: (event: KeyboardEvent) => boolean;
}

/** Lets Enter submit a text box without cutting off Chinese and Japanese input. */
export const useImeSafeEnter = (): ImeSafeEnter => useMemo(createImeSafeEnter, []);

/** The rule by itself, for one text box. */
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
        // The confirming key press may follow within the same turn of the event loop.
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
