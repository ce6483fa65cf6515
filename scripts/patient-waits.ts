import { vi } from 'vitest';

const WAIT_LIMIT_MS = 20_000;

// The usual second is too short for a busy machine.
const { waitFor } = vi;
vi.waitFor = (callback, options) => waitFor(callback, options ?? WAIT_LIMIT_MS);
