/**
 * Schedules the check of the local asset folder: shortly after startup and then at intervals, but at most once a day.
 */
import { messageOf } from '../../../shared/errors/codedError.ts';
import { readBrandedEnv, readBrandedEnvFlag } from '../../utils/brandedEnv.ts';
import { assetCacheMaintenanceLogRepository } from './assetCacheMaintenanceLogRepository.ts';
import { localAssetCacheCleanupService } from './localAssetCacheCleanupService.ts';

const HOUR_MS = 60 * 60 * 1000;
export const LOCAL_CACHE_CLEANUP_COOLDOWN_MS = 24 * HOUR_MS;
const DEFAULT_INTERVAL_MS = 24 * HOUR_MS;
const DEFAULT_START_DELAY_MS = 2 * 60 * 1000;
/** Timers with a longer delay fire immediately. */
const LONGEST_TIMER_MS = 2 ** 31 - 1;

/**
 * The resolved settings. Here enabled already takes the kill switch into account, so the scheduler
 * tests that one field.
 */
export interface LocalCacheCleanupConfig {
  enabled: boolean;
  killSwitch: boolean;
  intervalMs: number;
  startDelayMs: number;
}

type Env = Record<string, string | undefined>;

export interface LocalCacheCleanupSchedulerOptions {
  env?: Env;
  cleanup?: Pick<typeof localAssetCacheCleanupService, 'cleanLocalAssetCache'>;
  logs?: Pick<typeof assetCacheMaintenanceLogRepository, 'getLatestLocalCacheCleanupRun'>;
  now?: () => number;
}

export function createLocalCacheCleanupScheduler({
  env = process.env,
  cleanup = localAssetCacheCleanupService,
  logs = assetCacheMaintenanceLogRepository,
  now = Date.now,
}: LocalCacheCleanupSchedulerOptions = {}) {
  // Not reset anywhere, so one scheduler sets its timers at most once.
  let isStarted = false;
  let isRunning = false;

  // Starts a run directly, without the cooldown or the overlap check, and passes errors to the
  // caller. Both of those are handled in tick.
  function runScheduledLocalCacheCleanup({ mode = 'auto-clean', triggerSource = 'automatic' } = {}) {
    return cleanup.cleanLocalAssetCache({ mode, triggerSource });
  }

  // Called by timers, which ignore the returned promise. Errors of the cleanup are therefore
  // caught and logged here, as they would otherwise become unhandled rejections.
  async function tick(): Promise<void> {
    if (isRunning) return;
    const cooldown = readCooldown();
    if (cooldown) {
      console.log('[local-cache-cleanup] scheduled cleanup skipped:', cooldown);
      return;
    }
    // Set before the first await, so a second timer that fires during the run returns at the top.
    // The finally block clears it even after an error, or no later tick could run.
    isRunning = true;
    try {
      const { deleted, failedCount: failed, skipped } = await runScheduledLocalCacheCleanup();
      console.log('[local-cache-cleanup] scheduled cleanup:', { deleted, failed, skipped });
    } catch (error) {
      console.warn('[local-cache-cleanup] scheduled cleanup failed:', messageOf(error));
    } finally {
      isRunning = false;
    }
  }

  /** Returns why this run must be skipped, or null if the last run of any kind was more than a day ago. */
  function readCooldown() {
    const cooldownMs = LOCAL_CACHE_CLEANUP_COOLDOWN_MS;
    let lastFinishedAt: string | null;
    try {
      lastFinishedAt = logs.getLatestLocalCacheCleanupRun().row?.finishedAt ?? null;
    } catch (error) {
      // If the log can't be read, the time of the last run is unknown, so the run is skipped
      // instead of risking a second one on the same day.
      const reason = 'cooldown_lookup_failed';
      return { reason, error: messageOf(error), lastFinishedAt: null, elapsedMs: null, cooldownMs };
    }
    const elapsedMs = now() - Date.parse(lastFinishedAt ?? '');
    // NaN comes from a time that can't be parsed, and the run may go ahead. It needs its own test
    // because NaN >= cooldownMs is false and would be reported as an active cooldown. Exactly 24
    // hours is enough to run again.
    if (Number.isNaN(elapsedMs) || elapsedMs >= cooldownMs) return null;
    // A negative value means that the clock was set back after the last run. If that run ended one
    // hour ahead of now, elapsedMs is -3,600,000 and the run is skipped under its own reason.
    const reason = elapsedMs < 0 ? 'cooldown_future_timestamp' : 'cooldown_active';
    return { reason, lastFinishedAt, elapsedMs, cooldownMs };
  }

  return Object.freeze({
    runScheduledLocalCacheCleanup,

    /** Runs once per process. The timers do not keep the process alive. */
    startLocalCacheCleanupScheduler(input: Partial<LocalCacheCleanupConfig> = {}) {
      const config = resolveLocalCacheCleanupConfig(input, env);
      const refuse = (reason: string) => ({ ok: true, started: false, reason, config }) as const;
      // Refusing here leaves isStarted false, so a later call with other settings can still start
      // the timers.
      if (!config.enabled) return refuse('local_cache_cleanup_disabled');
      if (isStarted) return refuse('local_cache_cleanup_already_started');
      isStarted = true;
      // An interval first fires after a full period, so the separate timeout below provides the
      // early run after startup.
      setInterval(tick, config.intervalMs).unref();
      setTimeout(tick, config.startDelayMs).unref();
      return { ok: true, started: true, config } as const;
    },
  });
}

export const localAssetCacheCleanupScheduler = createLocalCacheCleanupScheduler();

export function resolveLocalCacheCleanupConfig(
  input: Partial<LocalCacheCleanupConfig> = {},
  env: Env = process.env,
): LocalCacheCleanupConfig {
  // Values passed in win over the environment, even when they are false: killSwitch: false
  // overrides a switch that is set there.
  const killSwitch = input.killSwitch ?? readBrandedEnvFlag(env, 'LOCAL_CACHE_CLEANUP_KILL_SWITCH');
  const isOn = input.enabled ?? readBrandedEnvFlag(env, 'LOCAL_CACHE_CLEANUP_ENABLED', true);
  // Applies to environment values; numbers passed in are used as given. For the interval, 1000 is
  // raised to 3,600,000 (one hour), text that is not a number gives the fallback, and huge values
  // are cut to 2,147,483,647, about 24.8 days.
  const milliseconds = (name: string, { fallback, min }: { fallback: number; min: number }) => {
    const value = Number.parseFloat(readBrandedEnv(env, name) ?? '');
    return Math.min(Math.max(Number.isNaN(value) ? fallback : value, min), LONGEST_TIMER_MS);
  };
  return {
    enabled: isOn && !killSwitch,
    killSwitch,
    intervalMs:
      input.intervalMs ??
      milliseconds('LOCAL_CACHE_CLEANUP_INTERVAL_MS', { fallback: DEFAULT_INTERVAL_MS, min: HOUR_MS }),
    startDelayMs:
      input.startDelayMs ??
      milliseconds('LOCAL_CACHE_CLEANUP_START_DELAY_MS', { fallback: DEFAULT_START_DELAY_MS, min: 0 }),
  };
}
