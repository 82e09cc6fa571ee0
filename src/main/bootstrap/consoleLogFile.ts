/** Copies the main process's console output into "logs/main.log", so that a fault on a user's computer can be traced. */
import { format } from 'node:util';
import { storedText } from '../services/errorLog/errorText.ts';
import { type LocalFileStorage, localFileStorageService } from '../services/storage/localFileStorageService.ts';
import { appendToRotatingLog } from '../utils/rotatingLog.ts';

export const CONSOLE_LOG_FILE = 'main.log';
const MAX_BYTES = 5 * 1024 * 1024;
const MAX_ENTRY = 20_000;

const LEVELS = ['debug', 'log', 'info', 'warn', 'error'] as const;
type LoggedConsole = Record<(typeof LEVELS)[number], (...parts: unknown[]) => void>;

export interface ConsoleLogOptions {
  /** Called at every write. */
  getDirectory(): string;
  target?: LoggedConsole;
  fileSystem?: LocalFileStorage;
  now?: () => Date;
}

/** Writes synchronously, because the last lines before a crash are the most important ones. */
export function copyConsoleToFile({
  getDirectory,
  target = console,
  fileSystem = localFileStorageService,
  now = () => new Date(),
}: ConsoleLogOptions): void {
  let failed = false;
  for (const level of LEVELS) {
    const print = target[level].bind(target);
    target[level] = (...parts) => {
      print(...parts);
      if (failed) return;
      try {
        const text = storedText(format(...parts), MAX_ENTRY);
        const log = { folder: getDirectory(), name: CONSOLE_LOG_FILE, maxBytes: MAX_BYTES };
        appendToRotatingLog(log, `${now().toISOString()} ${level.toUpperCase()} ${text}`, fileSystem);
      } catch {
        // Logging must not fail the caller, and a full disk must not slow down every later call.
        failed = true;
      }
    };
  }
}
