import type { AssetUploadTimings } from './assetUploadContract.ts';

export type UploadPhase = keyof AssetUploadTimings;

export type UploadClock = ReturnType<typeof createUploadClock>;

/** Measures the phases of one upload. Phases may overlap, and a phase that is started again continues its time. */
export function createUploadClock(nowMs: () => number) {
  const since: Partial<Record<UploadPhase, number>> = {};
  const elapsed = { queueAdmission: 0, executeRelease: 0, leaseSession: 0, r2Put: 0, finalize: 0 };
  return {
    start(phase: UploadPhase): void {
      since[phase] ??= nowMs();
    },
    stop(phase: UploadPhase): void {
      const now = nowMs();
      elapsed[phase] = Math.max(now - (since[phase] ?? now), 0);
    },
    timings: (): AssetUploadTimings => ({ ...elapsed }),
  };
}
