import { config } from 'zod/v4/core';

// The pages' policy forbids code made from text, which the schema validator would otherwise write for speed. It looks
// once, when the first schema is made, so this module comes before all others.
config({ jitless: true });
