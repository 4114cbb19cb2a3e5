import { buildPages } from './setup.js';

/** A Vitest `globalSetup`: end-to-end tests show the built pages, which must not be stale. */
export default () => buildPages(process.env);
