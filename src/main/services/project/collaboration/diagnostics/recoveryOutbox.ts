/** Stores reports about lost connections until they can be sent. They are also kept on disk, to survive a restart. */

import { codeOf } from '../../../../../shared/errors/codedError.ts';
import type { AccountScope } from '../../../../supabase/auth/authSessionProvider.ts';
import { type LocalFileStorage, localFileStorageService } from '../../../storage/localFileStorageService.ts';
import {
  MOST_ENTRIES,
  OLDEST_REPORT_MS,
  OUTBOX_VERSION,
  type RecoveryOutboxEntry,
  reportOf,
  restoreEntries,
  retryDelay,
} from './recoveryReport.ts';

const WRITE_DELAY_MS = 2_000;
/** The server rejected the report itself, so a retry would fail, too. */
const PERMANENT_FAILURES: readonly unknown[] = [400, 413, 422];

export type RecoveryReport = ReturnType<typeof reportOf>;

export interface RecoveryOutboxStore {
  /** Returns null if there is no file. Throws if the file cannot be read at the moment. */
  read(): Promise<unknown>;
  write(value: unknown): Promise<void>;
}

export interface RecoveryOutboxOptions {
  now: () => number;
  captureAccountScope: () => AccountScope | null;
  isAccountScopeCurrent: (scope: AccountScope) => boolean;
  send: ((report: RecoveryReport, scope: AccountScope) => Promise<void>) | null;
  store: RecoveryOutboxStore | null;
  setTimer: (task: () => void, ms: number) => NodeJS.Timeout;
  clearTimer: (timer: NodeJS.Timeout) => void;
  logger: Pick<Console, 'warn'>;
}

export function createRecoveryOutbox(options: RecoveryOutboxOptions) {
  const { now, captureAccountScope, isAccountScopeCurrent, send, store, setTimer, clearTimer, logger } = options;
  let entries: RecoveryOutboxEntry[] = [];
  let reading: Promise<void> | null = null;
  let isWritable = store !== null;
  let writeTimer: NodeJS.Timeout | null = null;
  let writing: Promise<void> = Promise.resolve();
  let isSending = false;
  let isFlushRequested = false;
  let isRefused = false;
  let next: { atMs: number; timer: NodeJS.Timeout } | null = null;

  function load(): Promise<void> {
    reading ??= (async () => {
      try {
        const restored = store ? restoreEntries(await store.read(), now()) : [];
        if (!restored.length) return;
        entries = [...restored, ...entries].slice(-MOST_ENTRIES);
        scheduleWrite();
        void flush();
      } catch {
        // Don't overwrite a file that could not be read; the next run may be able to read it.
        isWritable = false;
      }
    })();
    return reading;
  }

  function scheduleWrite(): void {
    void load();
    if (writeTimer || !isWritable) return;
    writeTimer = setTimer(() => {
      writeTimer = null;
      writing = writing.then(write);
    }, WRITE_DELAY_MS);
    writeTimer.unref?.();
  }

  async function write(): Promise<void> {
    await load();
    if (!isWritable) return;
    await store?.write({ version: OUTBOX_VERSION, entries }).catch((error: unknown) => {
      logger.warn('[board-collaboration] recovery report outbox write failed', codeOf(error) ?? 'unknown');
    });
  }

  async function flush(): Promise<void> {
    isFlushRequested = isSending;
    if (isSending) return;
    isSending = true;
    try {
      do {
        isFlushRequested = false;
        await sendAll();
      } while (isFlushRequested);
    } finally {
      isSending = false;
    }
  }

  async function sendAll(): Promise<void> {
    await load();
    if (!send) return;
    const before = entries.length;
    entries = entries.filter(({ open, incident }) => open || now() - incident.startedAtMs <= OLDEST_REPORT_MS);
    let isChanged = entries.length !== before;
    let earliest = Infinity;
    for (const entry of [...entries]) {
      if (isRefused) break;
      if (entry.open) continue;
      if (entry.nextAttemptAtMs !== null && entry.nextAttemptAtMs > now()) {
        earliest = Math.min(earliest, entry.nextAttemptAtMs);
        continue;
      }
      const scope = captureAccountScope();
      if (scope?.userId !== entry.userId || !isAccountScopeCurrent(scope)) continue;
      isChanged = true;
      const mayContinue = await deliver(entry, () => send(reportOf(entry.incident, now()), scope));
      if (mayContinue) continue;
      earliest = Math.min(earliest, entry.nextAttemptAtMs ?? Infinity);
      break;
    }
    if (isChanged) scheduleWrite();
    if (Number.isFinite(earliest)) flushAt(earliest);
  }

  /** Returns false if the remaining reports should not be sent now. */
  async function deliver(entry: RecoveryOutboxEntry, attempt: () => Promise<void>): Promise<boolean> {
    try {
      await attempt();
    } catch (error) {
      const { status } = error as { status?: unknown };
      if (status === 404) {
        // This server doesn't support reports yet. Try again after the next start.
        isRefused = true;
        return false;
      }
      if (!PERMANENT_FAILURES.includes(status)) {
        entry.sendAttempts += 1;
        entry.nextAttemptAtMs = now() + retryDelay(entry.sendAttempts);
        return false;
      }
    }
    entries = entries.filter((held) => held !== entry);
    return true;
  }

  function flushAt(atMs: number): void {
    if (next && next.atMs <= atMs) return;
    if (next) clearTimer(next.timer);
    const timer = setTimer(
      () => {
        next = null;
        void flush();
      },
      Math.max(0, atMs - now()),
    );
    timer.unref?.();
    next = { atMs, timer };
  }

  return {
    add(entry: RecoveryOutboxEntry): void {
      entries = [...entries, entry].slice(-MOST_ENTRIES);
      scheduleWrite();
    },
    open: () => entries.filter(({ open }) => open),
    scheduleWrite,
    flush,
  };
}

type Files = Pick<LocalFileStorage, 'readFile' | 'writeFile' | 'rename'>;

export function createBoardCollaborationRecoveryOutboxStore(
  resolveFilePath: () => string,
  files: Files = localFileStorageService,
): RecoveryOutboxStore {
  let path: string | null = null;
  const filePath = () => {
    path ??= resolveFilePath();
    return path;
  };
  return {
    async read() {
      const text = await files.readFile(filePath(), 'utf8').catch((error: unknown) => {
        if (codeOf(error) === 'ENOENT') return null;
        throw error;
      });
      try {
        return text === null ? null : JSON.parse(String(text));
      } catch {
        return null; // The file is damaged; the next write replaces it.
      }
    },
    async write(value) {
      const staged = `${filePath()}.tmp`;
      await files.writeFile(staged, JSON.stringify(value), { mode: 0o600 });
      await files.rename(staged, filePath());
    },
  };
}
