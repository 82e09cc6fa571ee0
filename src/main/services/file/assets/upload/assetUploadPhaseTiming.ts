/** Logs the timings of each phase of an upload, if the collaboration diagnostics are switched on. */
const PHASES = new Map([
  ['/api/account/write-lease/acquire', 'write-lease-acquire'],
  ['/api/account/write-lease/release', 'write-lease-release'],
  ['/api/assets/upload-session/begin', 'personal-begin'],
  ['/api/assets/upload-session/finalize', 'personal-finalize'],
  ['/api/team/assets/upload-session/begin', 'team-begin'],
  ['/api/team/assets/upload-session/verify', 'team-verify'],
  ['/api/team/assets/upload-session/status', 'team-status'],
  ['bytes-put', 'bytes-put'],
]);
const MAX_ELAPSED_MS = 300_000;

/**
 * The key is a route of the API server, or "bytes-put". The result or error of the operation is passed on unchanged.
 */
export async function measureAssetUploadPhase<Result>(key: string, operation: () => Promise<Result>): Promise<Result> {
  const phase = PHASES.get(key);
  if (!phase || process.env.VITE_BOARD_COLLAB_PERF_DIAGNOSTICS_ENABLED !== '1') return operation();
  const started = performance.now();
  try {
    return await operation();
  } finally {
    const elapsedMs = Math.min(Math.round(performance.now() - started), MAX_ELAPSED_MS);
    console.info('[asset-upload-phase-timing]', JSON.stringify({ phase, startedMs: Math.round(started), elapsedMs }));
  }
}
