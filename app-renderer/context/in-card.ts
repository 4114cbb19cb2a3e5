import { createContext } from 'react';

/** True for a Stat directly inside a Card, which then needs no border of its own. */
export const InCardContext = createContext(false);
