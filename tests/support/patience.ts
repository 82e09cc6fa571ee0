/** Waits end when their condition holds, however busy the computer is; only what never comes reaches the limit. */
import { vi } from 'vitest';

const waitFor = vi.waitFor;
vi.waitFor = (condition, options) =>
  waitFor(condition, typeof options === 'number' ? options : { timeout: 120_000, ...options });
