/**
 * Raises the default timeout of `vi.waitFor` and `vi.waitUntil`, because a busy computer can be very slow. Successful
 * waits still end as soon as their condition is true.
 */
import { vi } from 'vitest';

const TIMEOUT_MS = 120_000;

const { waitFor, waitUntil } = vi;
type Options = Parameters<typeof waitFor>[1];

const withLongTimeout = (options: Options): Options =>
  typeof options === 'number' ? options : { timeout: TIMEOUT_MS, ...options };

vi.waitFor = (condition, options) => waitFor(condition, withLongTimeout(options));
vi.waitUntil = (condition, options) => waitUntil(condition, withLongTimeout(options));
