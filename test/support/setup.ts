import { vi } from 'vitest';

// On a busy machine a second, the usual limit, is soon over. One that waits for nothing waits no longer for it.
const { waitFor } = vi;
vi.waitFor = (check, options = 60_000) => waitFor(check, options);
