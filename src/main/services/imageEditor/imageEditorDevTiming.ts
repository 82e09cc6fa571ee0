/**
 * Measures in development how long each step of opening an image document takes. The log contains no ids, names or
 * addresses.
 */
import { createKeyedQueue } from '../../../shared/async/keyedQueue.ts';
import { isRecord, type LooseRecord } from '../../../shared/records/looseValues.ts';
import { PROGRAM } from '../../bootstrap/programFacts.ts';
import type { AppChannels } from '../../bridge/channels.ts';
import { PATHS } from '../../utils/appPaths.ts';
import { localFileStorageService as files } from '../storage/localFileStorageService.ts';

const FILE_NAME = 'image-editor-timing.jsonl';
/**
 * The size is checked before a line is added, so the file can end slightly above this limit.
 */
const MAX_FILE_BYTES = 1_048_576;
/**
 * An opening that never reports its end stops counting after this time; otherwise notes would be
 * logged until the program quits.
 */
const OPENING_LIMIT_MS = 60_000;
const MAX_LIST_LENGTH = 200;
const MAX_DEPTH = 3;
const PLAIN_TEXT = /^[A-Za-z0-9_ .:/-]{1,64}$/;
const LONG_HEX = /[0-9a-f]{24}/i;
/**
 * "id" or "ids" counts at the end of a field name, and "name" at the end after at least one other
 * character; the other words count anywhere. A new field called "valid" or "keyCount" would
 * therefore vanish from the log.
 */
const PRIVATE_FIELD = /ids?$|url|token|user|account|email|path|key|.name$/i;

const PARTS = {
  isEnabled: () => !PROGRAM.packaged,
  folder: PATHS.LOG_DIR,
  now: () => new Date(),
};

/**
 * Runs while the module loads. The function below is hoisted, but PARTS is a constant and must
 * stay above this line.
 */
export const imageEditorDevTiming = createImageEditorDevTiming();

export function createImageEditorDevTiming(overrides: Partial<typeof PARTS> = {}) {
  const { isEnabled, folder, now } = { ...PARTS, ...overrides };
  // Holds the openings in progress by kind, each with the timer that ends it.
  const openings = new Map<string, NodeJS.Timeout>();
  const writes = createKeyedQueue();

  function end(kind: string): void {
    clearTimeout(openings.get(kind));
    openings.delete(kind);
  }

  function write(record: LooseRecord): void {
    // Built before queueing, so the time is that of the call and not of the later append.
    const line = `${JSON.stringify({ at: now().toISOString(), ...cleanRecord(record) })}\n`;
    const file = files.join(folder(), FILE_NAME);
    // Ignore errors: measuring must not disturb the work.
    writes.run('log', () => append(file, line)).catch(() => {});
  }

  function received(record: unknown): void {
    if (!isEnabled() || !isRecord(record)) return;
    const kind = typeof record.kind === 'string' ? record.kind : 'unknown';
    // Any event other than "start", even a missing one, ends the opening of its kind and is
    // written.
    if (record.event !== 'start') {
      end(kind);
      write(record);
      return;
    }
    // A second start of the same kind restarts the time limit. Without this, the old timer would
    // end the new opening too early.
    clearTimeout(openings.get(kind));
    const timer = setTimeout(end, OPENING_LIMIT_MS, kind);
    // Keeps a waiting timer from delaying the exit of the process.
    timer.unref();
    openings.set(kind, timer);
  }

  return {
    enabled: isEnabled,
    register(channels: AppChannels): void {
      if (!isEnabled()) return;
      channels.handle('dev-timing:append', (record) => {
        received(record);
        return true;
      });
    },
    received,
    /** Does nothing unless a document is being opened. */
    note(record: LooseRecord): void {
      if (isEnabled() && openings.size > 0) write({ ...record, during: [...openings.keys()] });
    },
    running: () => [...openings.keys()],
    written: () => writes.idle(),
  };
}

async function append(file: string, line: string): Promise<void> {
  const size = await files.stat(file).then(
    (status) => status.size,
    () => 0,
  );
  // If the rename fails, the line is still added to the large file.
  if (size > MAX_FILE_BYTES) await files.rename(file, `${file}.old`).catch(() => {});
  files.appendFileSync(file, line);
}

function cleanRecord(record: LooseRecord, depth = 0): LooseRecord {
  const entries = Object.entries(record).flatMap(([name, value]) => {
    const cleaned = PRIVATE_FIELD.test(name) ? undefined : clean(value, depth + 1);
    return cleaned === undefined ? [] : [[name, cleaned] as const];
  });
  return Object.fromEntries(entries);
}

/**
 * Returns undefined for a value to leave out. The depth limit applies to lists and records alone:
 * in { a: { b: { c: {} } } } under a top-level field, "c" is reached at depth 4 and dropped, while
 * a number there would stay.
 */
function clean(value: unknown, depth: number): unknown {
  if (typeof value === 'number') return Number.isFinite(value) ? Math.round(value * 10) / 10 : undefined;
  if (typeof value === 'boolean' || value === null) return value;
  if (typeof value === 'string') return PLAIN_TEXT.test(value) && !LONG_HEX.test(value) ? value : undefined;
  if (depth > MAX_DEPTH) return undefined;
  // Entries that are left out become null, so that the others keep their positions.
  if (Array.isArray(value)) return value.slice(0, MAX_LIST_LENGTH).map((entry) => clean(entry, depth + 1) ?? null);
  return isRecord(value) ? cleanRecord(value, depth) : undefined;
}
