/** Measures how long the steps of creating boards and folders take, and logs the times if this is switched on. */
import { performance } from 'node:perf_hooks';

export const PERF_ENABLED_ENV = 'PROJECT_OPERATION_PERF_ENABLED';

/**
 * Names not listed in these arrays are logged as 'unknown'; a new operation, stage or source must
 * be added here before its records can be told apart.
 */
const OPERATIONS = ['board-create', 'project-catalog-create'];
const STAGES = [
  'scope',
  'identity',
  'persist',
  'asset-reference-sync',
  'stats',
  'local-cache',
  'auth-context',
  'remote-rpc',
  'total',
];
const SOURCES = [
  'supabase',
  'supabase-error',
  'supabase-receipt-error',
  'remote-unavailable',
  'validation',
  'auth-unavailable',
  'account-mismatch',
];

export interface StageRecord {
  operation: string;
  stage: string;
  /** Null if the time could not be measured. */
  durationMs: number | null;
}

export interface OperationOutcome {
  success?: unknown;
  source?: unknown;
}

export interface ProjectOperationTimer {
  readonly enabled: boolean;
  readonly stages: readonly StageRecord[];
  stageAsync<Result>(name: string, callback: () => Promise<Result>): Promise<Result>;
  /** Only the first call has an effect. */
  finish(outcome: OperationOutcome): void;
}

interface PerfOptions {
  enabled?: boolean;
  env?: Record<string, string | undefined>;
  clock?: { now(): number };
  logger?: Pick<Console, 'info'>;
}

/**
 * The default of `enabled` reads `env`, so `env` has to come first in the parameter list. A caller
 * that passes `enabled` overrides the setting.
 */
export function createProjectOperationPerf({
  env = process.env,
  enabled = env[PERF_ENABLED_ENV] === '1',
  clock = performance,
  logger = console,
}: PerfOptions = {}) {
  function emit(record: object): void {
    if (!enabled) return;
    try {
      logger.info('[project:perf]', record);
    } catch {
      // Ignore errors, because measuring must not change the result.
    }
  }

  function now(): number {
    try {
      return clock.now();
    } catch {
      // `since` turns NaN into null, so a failed clock reads as unmeasured instead of as a
      // duration of 0.
      return Number.NaN;
    }
  }

  function since(start: number): number | null {
    const duration = now() - start;
    // A clock that runs backwards gives 0: start 120 and end 118 make -2, which is raised to 0.
    return Number.isFinite(duration) ? Math.max(duration, 0) : null;
  }

  return Object.freeze({
    enabled,
    start(operationName: string): ProjectOperationTimer {
      const operation = knownName(OPERATIONS, operationName);
      const started = now();
      const stages: StageRecord[] = [];
      let finished = false;

      function record(name: string, start: number): void {
        const stage = { operation, stage: knownName(STAGES, name), durationMs: since(start) };
        stages.push(stage);
        emit(stage);
      }

      return Object.freeze({
        enabled,
        stages,
        async stageAsync<Result>(name: string, callback: () => Promise<Result>): Promise<Result> {
          // When switched off, the callback runs without a stage being recorded, so `stages` stays
          // empty.
          if (!enabled) return callback();
          const start = now();
          try {
            // Without `await`, `finally` would run as soon as the promise exists, and the stage
            // would be recorded before its work is done. A rejection still passes on to the caller
            // after it is recorded.
            return await callback();
          } finally {
            record(name, start);
          }
        },
        finish({ success, source }: OperationOutcome) {
          if (finished) return;
          finished = true;
          const outcome = { success: success === true, source: knownName(SOURCES, source) };
          // The total is counted from the call of `start`, and is logged but not added to
          // `stages`.
          emit({ operation, ...outcome, stage: 'total', durationMs: since(started) });
        },
      });
    },
  });
}

/**
 * The setting is read once, when this module loads; later changes to the environment don't reach
 * `timeProjectOperation`.
 */
const shared = createProjectOperationPerf();

/** Measures an operation from the request to its answer. */
export async function timeProjectOperation<Answer extends OperationOutcome>(
  operation: string,
  work: (timer: ProjectOperationTimer) => Promise<Answer>,
): Promise<Answer> {
  const timer = shared.start(operation);
  const answer = await work(timer);
  // If `work` rejects, this is skipped, so the stages are logged but no total.
  timer.finish(answer);
  return answer;
}

/** Replaces unknown names, so that the log contains no ids and no error texts. */
function knownName(names: readonly string[], name: unknown): string {
  return names.find((known) => known === name) ?? 'unknown';
}
