import { pause } from '../../../shared/async/pause.ts';

const RETRY_DELAYS_MS = [300, 1_000, 3_000];

export interface RetryOptions {
  /** The delays before each retry, in milliseconds. */
  delays?: readonly number[];
  label?: string;
  warn?: (message: string, facts: { attempt: number; delayMs: number; error: unknown }) => void;
}

/** Retries if the module of a screen could not be loaded. Errors that the module itself throws are not retried. */
export async function importWithRetry<Module>(
  load: () => Promise<Module>,
  { delays = RETRY_DELAYS_MS, label = 'lazy module', warn = console.warn }: RetryOptions = {},
): Promise<Module> {
  for (let attempt = 1; ; attempt += 1) {
    try {
      return await load();
    } catch (error) {
      const delayMs = delays[attempt - 1];
      if (delayMs === undefined || !isFailedModuleLoad(error)) throw error;
      const reason = error instanceof Error ? error.message : error;
      warn(`[lazyImportRetry] ${label} import failed; retrying`, { attempt, delayMs, error: reason });
      await pause(delayMs);
    }
  }
}

/** Browsers have no error code for this, only a message. */
function isFailedModuleLoad(error: unknown): boolean {
  return /dynamically imported module|importing a module script failed|unable to preload/i.test(String(error));
}
