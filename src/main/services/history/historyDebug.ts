/*
 * Writes diagnostic lines about the history to the console while a debug flag is set or `DEBUG`
 * contains "history" in any case. The environment is examined at every call, so `process.env` may
 * change while the program runs.
 */
import { authSessionProvider } from '../../supabase/auth/authSessionProvider.ts';
import { PATHS } from '../../utils/appPaths.ts';
import { readBrandedEnvFlag } from '../../utils/brandedEnv.ts';

let arePathsLogged = false;

export function debugHistory(line: string, ...facts: unknown[]): void {
  if (isDebugOn(process.env)) console.debug(line, ...facts);
}

/** Logs once per run which files and which account the following log lines refer to. */
export function logRuntimePathsOnce(context: string): void {
  // While debugging is off, the marker stays unset, so the first call after switching it on still
  // logs.
  if (arePathsLogged || !isDebugOn(process.env)) return;
  arePathsLogged = true;
  const { id: userId, email } = authSessionProvider.getCurrentSession()?.user ?? {};
  debugHistory('[history] runtime paths/session:', { context, dbPath: PATHS.DB_PATH(), userId, email });
}

function isDebugOn(env: Record<string, string | undefined>): boolean {
  const isFlagged = readBrandedEnvFlag(env, 'DEBUG_HISTORY') || readBrandedEnvFlag(env, 'DEBUG');
  return isFlagged || /history/i.test(env.DEBUG ?? '');
}
