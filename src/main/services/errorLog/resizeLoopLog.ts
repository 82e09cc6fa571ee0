/** A development aid that counts "ResizeObserver loop" notices of the browser by screen. */

import { appendToRotatingLog } from '../../utils/rotatingLog.ts';
import { type LocalFileStorage, localFileStorageService } from '../storage/localFileStorageService.ts';

const RESIZE_LOOP_FILE = 'resize-observer-loop.log';
const RESIZE_LOOP_MAX_BYTES = 128 * 1024;
const MAX_NOTICE_LENGTH = 160;
const SCREEN_NAME = /^[a-z][a-z0-9-]{0,31}$/;

export type ResizeLoopLog = ReturnType<typeof createResizeLoopLog>;

export function createResizeLoopLog({
  getDirectory,
  enabled = false,
  fileSystem = localFileStorageService,
  now = () => new Date(),
}: {
  getDirectory(): string;
  /** Whether notices are also written to a file. */
  enabled?: boolean;
  fileSystem?: LocalFileStorage;
  now?: () => Date;
}) {
  const counted = new Map<string, number>();
  let writing = enabled;

  return Object.freeze({
    /** Returns how often this screen was counted in this run. */
    note(screen: unknown): number {
      const name = typeof screen === 'string' && SCREEN_NAME.test(screen) ? screen : 'unknown';
      const n = (counted.get(name) ?? 0) + 1;
      counted.set(name, n);
      if (writing) {
        try {
          const log = { folder: getDirectory(), name: RESIZE_LOOP_FILE, maxBytes: RESIZE_LOOP_MAX_BYTES };
          appendToRotatingLog(log, JSON.stringify({ at: now().toISOString(), screen: name, n }), fileSystem);
        } catch {
          // Continue counting even if the file can't be written.
          writing = false;
        }
      }
      return n;
    },
    counts: () => Object.fromEntries(counted),
  });
}

/** This notice is not an error: it has neither a stack nor a source location. */
export function isResizeObserverLoopNotice(message: unknown): boolean {
  return typeof message === 'string' && message.length <= MAX_NOTICE_LENGTH && message.includes('ResizeObserver loop');
}
