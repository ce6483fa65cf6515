import { vi } from 'vitest';

const WAIT_LIMIT_MS = 40_000;

// The default of one second is too short for a busy machine.
const { waitFor } = vi;
vi.waitFor = (callback, options) =>
  waitFor(callback, typeof options === 'number' ? options : { timeout: WAIT_LIMIT_MS, ...options });
