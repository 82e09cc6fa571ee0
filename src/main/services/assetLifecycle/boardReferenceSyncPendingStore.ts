/**
 * Reference markers that still have to be sent to the server: for each board, the exact request for its latest
 * revision. They are in one small file for all accounts, because every save of the database would write the whole
 * database.
 */

import { z } from 'zod';
import { createKeyedQueue } from '../../../shared/async/keyedQueue.ts';
import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { deepFreeze } from '../../../shared/records/exactRecord.ts';
import { wholeNumber } from '../../../shared/records/shapes.ts';
import { PATHS } from '../../utils/appPaths.ts';
import { durableFiles } from '../../utils/durableFiles.ts';
import { localFileStorageService } from '../storage/localFileStorageService.ts';
import { MAX_REFERENCE_CLAIMS, MAX_REVISION } from './boardReferenceSyncMarkerServerClient.ts';

export const STORE_FILE_NAME = 'board-reference-sync-pending.json';
export const STORE_VERSION = 1;
export const MAX_RECORDS = 200;
const UNKNOWN_TIME = new Date(0).toISOString();

const text = z
  .string()
  .min(1)
  .refine((value) => value === value.trim());
const recordShape = z.object({
  accountUserId: text,
  boardId: text,
  revision: wholeNumber(0, MAX_REVISION),
  updatedAt: text.refine((time) => !Number.isNaN(Date.parse(time))),
  referenceClaims: z
    .array(z.object({ assetId: text, assetObjectId: text, nodeId: text, path: text }))
    .max(MAX_REFERENCE_CLAIMS),
  createdAt: text.catch(UNKNOWN_TIME),
  /** Counts only attempts that reached the server's writer. */
  attempts: wholeNumber().catch(0),
  nextAttemptAt: text.nullable().catch(null),
});
const fileShape = z.object({ version: z.literal(STORE_VERSION), records: z.array(z.unknown()) });

export type BoardReferenceSyncPendingRecord = Readonly<z.output<typeof recordShape>>;

export interface PendingBoardReferenceSync {
  accountUserId: string;
  boardId: ProjectId;
  revision: number;
  updatedAt: string;
  referenceClaims: readonly object[];
  createdAt?: string;
  nextAttemptAt?: string | null;
}

type Refusal<Reason extends string> = { ok: false; reason: Reason };
const UNAVAILABLE = Object.freeze({ ok: false, reason: 'pending_store_unavailable' } as const);

export function createBoardReferenceSyncPendingStore({
  files = durableFiles,
  now = () => new Date().toISOString(),
  filePath,
}: {
  files?: Pick<typeof durableFiles, 'read' | 'replace'>;
  now?: () => string;
  filePath?: string;
} = {}) {
  const queue = createKeyedQueue();
  let place: string | null | undefined = filePath;
  let records: BoardReferenceSyncPendingRecord[] | null = null;
  /** True if the file is damaged or of a newer version. It is then renamed instead of overwritten. */
  let isUnreadable = false;
  let dropped = 0;

  /** Runs one operation at a time on the current records. */
  function withRecords<Answer>(
    work: (held: BoardReferenceSyncPendingRecord[]) => Answer | Promise<Answer>,
  ): Promise<Answer | typeof UNAVAILABLE> {
    return queue.run(STORE_FILE_NAME, async () => {
      const held = await load();
      return held ? work(held) : UNAVAILABLE;
    });
  }

  async function load(): Promise<BoardReferenceSyncPendingRecord[] | null> {
    const path = resolvePath();
    if (!path || records) return records;
    let bytes: Uint8Array | null;
    try {
      bytes = await files.read(path, { unsafe: 'pending_store_file_unsafe' });
    } catch (error) {
      // Don't write now: the records may be unreadable only for a moment and would be replaced.
      console.warn('[project:asset-references] pending store unreadable:', codeOf(error) ?? messageOf(error));
      return null;
    }
    records = bytes ? parse(bytes) : [];
    return records;
  }

  function parse(bytes: Uint8Array): BoardReferenceSyncPendingRecord[] {
    let content: unknown;
    try {
      content = JSON.parse(Buffer.from(bytes).toString('utf8'));
    } catch {
      console.warn('[project:asset-references] pending store unparsable; starting empty');
    }
    const stored = fileShape.safeParse(content);
    isUnreadable = !stored.success;
    const entries = stored.data?.records ?? [];
    const valid = entries.flatMap((entry) => readRecord(entry) ?? []);
    dropped = entries.length - valid.length;
    return valid;
  }

  async function write(held: readonly BoardReferenceSyncPendingRecord[]): Promise<void> {
    const path = resolvePath();
    if (!path) return;
    if (isUnreadable) await localFileStorageService.rename(path, `${path}.${Date.parse(now())}.unreadable`);
    isUnreadable = false;
    await files.replace(path, JSON.stringify({ version: STORE_VERSION, records: held }));
  }

  function resolvePath(): string | null {
    if (place !== undefined) return place;
    try {
      place = localFileStorageService.join(PATHS.DB_DIR(), STORE_FILE_NAME);
    } catch (error) {
      console.warn('[project:asset-references] pending store path unavailable:', messageOf(error));
      place = null;
    }
    return place;
  }

  return Object.freeze({
    /** Replaces the record of an older revision of the same board. */
    recordPendingBoardReferenceSync(entry: PendingBoardReferenceSync) {
      const { createdAt = now(), nextAttemptAt = null } = entry;
      const record = readRecord({ ...entry, createdAt, nextAttemptAt, attempts: 0 });
      if (!record) return Promise.resolve(refusal('pending_record_invalid'));
      return withRecords(async (held) => {
        const position = held.findIndex(({ boardId }) => boardId === record.boardId);
        const known = held[position];
        if (known && known.revision > record.revision) return refusal('pending_record_older_revision');
        if (known) held[position] = record;
        else held.push(record);
        while (held.length > MAX_RECORDS) held.shift();
        await write(held);
        return { ok: true as const, record };
      });
    },

    clearPendingBoardReferenceSync({ boardId, revision = null }: { boardId: ProjectId; revision?: number | null }) {
      return withRecords(async (held) => {
        const position = held.findIndex(
          (record) => record.boardId === boardId && (revision === null || record.revision === revision),
        );
        if (position < 0) return { ok: true as const, removed: false };
        held.splice(position, 1);
        await write(held);
        return { ok: true as const, removed: true };
      });
    },

    async listPendingBoardReferenceSyncs({ accountUserId = null }: { accountUserId?: string | null } = {}) {
      const held = await withRecords((all) =>
        all.filter((record) => accountUserId === null || record.accountUserId === accountUserId),
      );
      return Array.isArray(held) ? held : [];
    },

    /** Set `countAttempt` to false if the request did not reach the server, so that the retry delay does not grow. */
    recordPendingBoardReferenceSyncAttempt(attempt: {
      boardId: ProjectId;
      revision: number;
      nextAttemptAt: string | null;
      countAttempt?: boolean;
    }) {
      const { boardId, revision, nextAttemptAt, countAttempt = true } = attempt;
      return withRecords(async (held) => {
        const position = held.findIndex((record) => record.boardId === boardId && record.revision === revision);
        const known = held[position];
        if (!known) return { ok: true as const, updated: false as const };
        const attempts = known.attempts + (countAttempt ? 1 : 0);
        const record = Object.freeze({ ...known, attempts, nextAttemptAt: nextAttemptAt || null });
        held[position] = record;
        await write(held);
        return { ok: true as const, updated: true as const, record };
      });
    },

    /** For support: the number of invalid entries that were dropped, and the location of the file. */
    inspect: () => ({ dropped, filePath: place ?? null }),
  });
}

export const boardReferenceSyncPendingStore = createBoardReferenceSyncPendingStore();

function readRecord(value: unknown): BoardReferenceSyncPendingRecord | null {
  const record = recordShape.safeParse(value);
  return record.success ? deepFreeze(record.data) : null;
}

function refusal<Reason extends string>(reason: Reason): Refusal<Reason> {
  return { ok: false, reason };
}
