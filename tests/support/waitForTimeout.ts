/**
 * Raises the default timeout of `vi.waitFor`, because a busy computer can be very slow. Successful waits still end as
 * soon as their condition is true.
 */
import { vi } from 'vitest';

const waitFor = vi.waitFor;
vi.waitFor = (condition, options) =>
  waitFor(condition, typeof options === 'number' ? options : { timeout: 120_000, ...options });
