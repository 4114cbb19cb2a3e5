// What an app's window loads at once. The launchpad's window loads the app renderer only if it needs it.
export { renderRoot } from './render-root.tsx';

import './run/app-run-view.tsx';
