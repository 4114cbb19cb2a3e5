import { buildPages } from './setup.js';

/** Before every run of tests, also one of a single file: some show the built pages, and old ones would mislead. */
export default () => buildPages(process.env);
