import { createContext } from 'react';

/** True for a figure that stands directly in a card, which already gives it a box. */
export const InCardContext = createContext(false);
