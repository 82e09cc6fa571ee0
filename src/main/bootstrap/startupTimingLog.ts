/**
 * Measures how long each step of the start takes. The times stay in memory and are written as one line after the start.
 */
import { type LocalFileStorage, localFileStorageService } from '../services/storage/localFileStorageService.ts';
import { appendToRotatingLog } from '../utils/rotatingLog.ts';

export const STARTUP_TIMING_FILE = 'startup-timing.log';
export const STARTUP_TIMING_MAX_BYTES = 256 * 1024;
export const STARTUP_TIMING_FLUSH_MS = 60_000;

/** In the order in which the start reaches them. */
export const MAIN_MARKS = Object.freeze([
  'initStart',
  'dbOpen',
  'authRestored',
  'maintenanceDone',
  'servicesReady',
  'windowLoadStart',
  'screenLoaded',
  'uiReady',
  'uiReadyFailed',
  'libraryPrewarmStart',
] as const);
/** Steps that the main page reports. */
export const RENDERER_MARKS: readonly string[] = Object.freeze([
  'screenFirstRender',
  'homeListReady',
  'boardRestored',
  'boardAppLoadStart',
  'boardAppLoaded',
  'boardAppFirstRender',
  'boardBodyReadStart',
  'boardBodyReadEnd',
  'homeOwnedSynced',
]);
const UI_STATES: readonly string[] = ['login', 'authenticated'];

export interface StartupTimingLogOptions {
  /** Called when the line is written. */
  getDirectory(): string;
  appVersion?: string;
  packaged?: boolean;
  platform?: string;
  /** Milliseconds since the process started. */
  clock?: () => number;
  now?: () => Date;
  fileSystem?: LocalFileStorage;
}

export type StartupTimingLog = ReturnType<typeof createStartupTimingLog>;

export function createStartupTimingLog({
  getDirectory,
  appVersion = '',
  packaged = false,
  platform = process.platform,
  clock = () => performance.now(),
  now = () => new Date(),
  fileSystem = localFileStorageService,
}: StartupTimingLogOptions) {
  const marks = new Map<string, number>();
  let uiState: string | null = null;
  let written = false;
  let timer: NodeJS.Timeout | undefined;

  /** Records only the first time of each step. Returns false if nothing was recorded. */
  function record(name: string, known: readonly string[]): boolean {
    if (written || marks.has(name) || !known.includes(name)) return false;
    marks.set(name, Math.max(0, Math.round(clock())));
    return true;
  }

  /** Writes the line at most once per run, even if writing fails. */
  function flush(end: 'quit' | 'timer'): boolean {
    if (written) return false;
    written = true;
    clearTimeout(timer);
    const line = {
      at: now().toISOString(),
      v: 1,
      app: appVersion,
      packaged,
      platform,
      end,
      uiState,
      ms: Object.fromEntries(marks),
    };
    try {
      const log = { folder: getDirectory(), name: STARTUP_TIMING_FILE, maxBytes: STARTUP_TIMING_MAX_BYTES };
      appendToRotatingLog(log, JSON.stringify(line), fileSystem);
      return true;
    } catch {
      // Ignore the error: measuring must not disturb the program.
      return false;
    }
  }

  return Object.freeze({
    mark: (name: (typeof MAIN_MARKS)[number]) => record(name, MAIN_MARKS),
    markFromRenderer: (name: string) => record(name, RENDERER_MARKS),
    setUiState(state: string): void {
      if (!written && UI_STATES.includes(state)) uiState = state;
    },
    scheduleFlush(): void {
      if (!written) timer ??= setTimeout(() => flush('timer'), STARTUP_TIMING_FLUSH_MS).unref();
    },
    flush,
  });
}
