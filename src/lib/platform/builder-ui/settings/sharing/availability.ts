// What the service offers. The Builder screen provides both flags from the workspace.
import { createContext } from 'react';

export const PublicSharingContext = createContext(true);
export const RemixEnabledContext = createContext(true);
