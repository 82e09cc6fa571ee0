/** Measures how long the operations of the library take, if TARVEXBRD_DEBUG_LIBRARY_PERF is set. */
import { readBrandedEnvFlag } from '../../utils/brandedEnv.ts';

const FLAGS = ['DEBUG_LIBRARY_PERF', 'LIBRARY_PERF_DEBUG'];

export const now = (): number => performance.now();

export function logLibraryPerf(label: string, startedAt: number, details: object = {}): void {
  if (!FLAGS.some((flag) => readBrandedEnvFlag(process.env, flag))) return;
  console.debug('[LibraryPerf]', label, `${(now() - startedAt).toFixed(1)}ms`, details);
}
