import { createContext, useContext } from 'react';
import type { RarezazBridge } from './rarezaz-bridge.ts';

/** Host features available to desktop apps. Null for web apps. */
export type RarezazTarget = Pick<RarezazBridge, 'popupMenu'> | null;

export const RarezazTargetContext = createContext<RarezazTarget>(null);
export const useRarezazTarget = (): RarezazTarget => useContext(RarezazTargetContext);
