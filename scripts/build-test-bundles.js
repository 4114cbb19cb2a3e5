import { buildBundles } from './setup.js';

/** A Vitest `globalSetup`: end-to-end tests run what `npm start` runs, which must not be stale. */
export default () => buildBundles(process.env);
