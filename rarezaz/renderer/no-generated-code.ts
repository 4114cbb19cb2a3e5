import { config } from 'zod/v4/core';

// The Content Security Policy forbids `new Function`, which Zod uses to compile schemas. Zod reads this setting once,
// when the first schema is created, so import this module first.
config({ jitless: true });
