import { createContext, useContext } from 'react';
import type { RarezazBridge } from './rarezaz-bridge.ts';

/** What a desktop app can do beyond the page. Null for apps of the web. */
export type RarezazTarget = Pick<RarezazBridge, 'popupMenu'> | null;

export const RarezazTargetContext = createContext<RarezazTarget>(null);
export const useRarezazTarget = (): RarezazTarget => useContext(RarezazTargetContext);
