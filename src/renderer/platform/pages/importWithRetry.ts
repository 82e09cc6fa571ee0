import { pause } from '../../../shared/async/pause.ts';

const RETRY_DELAYS_MS = [300, 1_000, 3_000];

export interface RetryOptions {
  /** Milliseconds before each further attempt. */
  delays?: readonly number[];
  label?: string;
  warn?: (message: string, facts: { attempt: number; delayMs: number; error: unknown }) => void;
}

/** Loads a screen's module again when it did not arrive. Any other failure is the module's own and passes on at once. */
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

/** Browsers tell it only in words. */
function isFailedModuleLoad(error: unknown): boolean {
  return /dynamically imported module|importing a module script failed|unable to preload/i.test(String(error));
}
