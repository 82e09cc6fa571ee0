/**
 * Team images whose upload is not finished. After a crash or restart, the page reads them and continues the same upload
 * instead of starting a second one.
 */

import { createKeyedQueue } from '../../../../shared/async/keyedQueue.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { isUuid } from '../../../../shared/records/shapes.ts';
import { sha256Of } from '../../../utils/contentHash.ts';
import { createDurableFiles } from '../../../utils/durableFiles.ts';
import { listWorkAccounts } from '../../../utils/unfinishedWork.ts';
import { type LocalFileStorage, localFileStorageService } from '../../storage/localFileStorageService.ts';
import { createPendingImageFiles, type OperationFiles, type PendingImageFolder } from './pendingImageFiles.ts';
import {
  exactIdentity,
  GENESIS_DIGEST,
  headForRecord,
  invalid,
  isPendingAccount,
  isSameImage,
  isSameLineage,
  JOURNAL_VERSION,
  type TeamPendingImageIdentity,
  type TeamPendingImageInput,
  type TeamPendingImageRecord,
  type TeamPendingImageTerminal,
  terminalIdentityDigest,
  withRecordDigest,
} from './pendingImageRecord.ts';

export type { TeamPendingImageInput };
export type TeamPendingImageReplayJournal = ReturnType<typeof createTeamPendingImageReplayJournal>;

export interface PendingImageJournalOptions {
  userDataDir: string;
  storage?: LocalFileStorage;
  now?: () => Date;
  /** The limit for one board. */
  maxEntries?: number;
  maxTotalBytes?: number;
  maxAccountEntries?: number;
}

const JOURNAL_DIR_NAME = 'team-pending-image-replay';

/**
 * Runs the operations on each folder one after another. The whole process shares it, because reading an image may
 * update its head.
 */
const accountQueue = createKeyedQueue();

export function createTeamPendingImageReplayJournal({
  userDataDir,
  storage = localFileStorageService,
  now = () => new Date(),
  maxEntries = 32,
  maxTotalBytes = 256 * 1024 * 1024,
  maxAccountEntries = 512,
}: PendingImageJournalOptions) {
  const baseDir = storage.join(userDataDir, JOURNAL_DIR_NAME);
  const assetRoot = storage.join(userDataDir, 'assets', 'images');
  const folderOf = createPendingImageFiles(storage, baseDir, assetRoot);
  const files = createDurableFiles(storage);

  function withAccount<Result>(userId: string, task: (folder: PendingImageFolder) => Promise<Result>): Promise<Result> {
    const folder = folderOf(userId);
    return accountQueue.run(storage.join(baseDir, userId), () => task(folder));
  }

  /** Returns all pending images of the account, and deletes the remaining files of finished ones. */
  async function scan(folder: PendingImageFolder): Promise<Map<string, OperationFiles>> {
    const operations = await folder.list();
    for (const own of operations.values()) {
      if (own.records.length > 0) continue;
      if ((await folder.readOther(own))?.isEnded) await folder.removeEnded(own);
      operations.delete(own.operationId);
    }
    return operations;
  }

  async function readBoard(
    folder: PendingImageFolder,
    operations: Map<string, OperationFiles>,
    boardId: ProjectId,
  ): Promise<TeamPendingImageRecord[]> {
    const records = [];
    for (const own of operations.values()) {
      const stored = await folder.readOther(own);
      if (stored?.record?.boardId === boardId) records.push(stored.record);
    }
    return records;
  }

  function requireBudget(records: readonly { sizeBytes: number }[]): void {
    const bytes = records.reduce((sum, { sizeBytes }) => sum + sizeBytes, 0);
    if (records.length > maxEntries || bytes > maxTotalBytes) {
      throw codedError('team_pending_image_journal_budget_exceeded');
    }
  }

  async function requireAssetRoot(): Promise<void> {
    const root = await storage.lstat(assetRoot).catch(() => null);
    if (!root?.isDirectory()) throw codedError('team_pending_image_journal_asset_root_unsafe');
  }

  /** Returns the bytes of the image if they still match the record. */
  async function readImage({ localPath, sizeBytes, sourceAssetId }: TeamPendingImageRecord): Promise<Uint8Array> {
    const [realRoot, realPath] = await Promise.all([storage.realpath(assetRoot), storage.realpath(localPath)]);
    if (!realPath.startsWith(realRoot + storage.sep)) throw codedError('team_pending_image_journal_source_unsafe');
    const bytes = await files.read(localPath, { unsafe: 'team_pending_image_journal_source_unavailable' });
    const isSame = bytes?.length === sizeBytes && (await sha256Of(bytes)) === sourceAssetId;
    if (!isSame) throw codedError('team_pending_image_journal_source_mismatch');
    return bytes;
  }

  return Object.freeze({
    /** Call this before the upload without an upload id, and again when the server has verified the bytes. */
    async checkpoint(input: TeamPendingImageInput): Promise<TeamPendingImageRecord> {
      if (!isUuid(input.userId) || !isUuid(input.operationId)) throw invalid();
      return withAccount(input.userId, async (folder) => {
        await folder.open({ create: true });
        const operations = await scan(folder);
        const own = operations.get(input.operationId);
        if (!own && operations.size >= maxAccountEntries) throw backpressure();
        const stored = own ? await folder.read(own) : null;
        if (stored?.isEnded) throw codedError('team_pending_image_journal_terminal');
        const current = stored?.record ?? null;
        const record = nextRecord(input, current, now());
        if (current && !isSameLineage(current, record)) throw conflict();
        if (current?.state === record.state) return current;
        if (!current) {
          // An expired upload is replaced by a new one of the same node, also if the board has reached the limit.
          const pending = await readBoard(folder, operations, record.boardId);
          requireBudget([...pending.filter(({ nodeId }) => nodeId !== record.nodeId), record]);
        }
        await requireAssetRoot();
        await readImage(record);
        return folder.publishRecord(record);
      });
    },

    /** Returns the unfinished images of a board with their bytes, oldest first. */
    async list(
      userId: string,
      boardId: ProjectId,
    ): Promise<readonly { record: TeamPendingImageRecord; bytes: Uint8Array }[]> {
      if (!isPendingAccount(userId, boardId)) throw codedError('team_pending_image_journal_scope_invalid');
      return withAccount(userId, async (folder) => {
        const operations = await scan(folder);
        const records = await readBoard(folder, operations, boardId);
        // Without this folder, all images would count as damaged.
        if (records.length > 0) await requireAssetRoot();
        const images = [];
        for (const record of records) {
          const own = operations.get(record.operationId);
          const bytes = own && (await folder.readOrSkip(own, () => readImage(record)));
          if (bytes) images.push({ record, bytes });
        }
        return images.sort((one, other) => (one.record.createdAt < other.record.createdAt ? -1 : 1));
      });
    },

    async remove(
      input: TeamPendingImageIdentity,
      terminal: TeamPendingImageTerminal,
    ): Promise<{ ok: true; duplicate: boolean; terminal?: TeamPendingImageTerminal }> {
      const image = exactIdentity(input, terminal);
      return withAccount(image.userId, async (folder) => {
        // Read only this image's own files: other damaged ones must not prevent removing it.
        const own = (await folder.list()).get(image.operationId);
        const stored = own ? await folder.read(own) : null;
        if (!own || !stored) return { ok: true, duplicate: true };
        const identityDigest = terminalIdentityDigest(image, terminal);
        if (stored.isEnded) {
          if (stored.head.terminal !== terminal || stored.head.terminalIdentityDigest !== identityDigest)
            throw conflict();
        } else {
          const isVerified = stored.record.state === 'verified';
          if (!isSameImage(image, stored.record) || (terminal === 'finalized' && !isVerified)) throw conflict();
          await folder.publishHead({
            ...headForRecord(stored.record),
            state: 'terminal',
            terminal,
            terminalIdentityDigest: identityDigest,
          });
        }
        await folder.removeEnded(own);
        return { ok: true, duplicate: stored.isEnded, terminal };
      });
    },

    /** Returns the images that the server has not confirmed yet. */
    unsent: (userId: string): Promise<TeamPendingImageRecord[]> =>
      withAccount(userId, async (folder) => {
        const records = [];
        for (const own of (await scan(folder)).values()) {
          const stored = own.records.length === 1 ? await folder.readOther(own) : null;
          if (stored?.record) records.push(stored.record);
        }
        return records;
      }),

    readImage,

    /** Returns whether any account on this computer still needs the file of the asset. */
    async namesAsset(assetId: string): Promise<boolean> {
      for (const userId of await listWorkAccounts({ baseDir, storage })) {
        if (await withAccount(userId, (folder) => folder.mentions(assetId))) return true;
      }
      return false;
    },
  });
}

/**
 * Returns the record for the page's request. A repeated request returns the existing record, even if its card has been
 * moved since.
 */
function nextRecord(
  input: TeamPendingImageInput,
  current: TeamPendingImageRecord | null,
  now: Date,
): TeamPendingImageRecord {
  const { uploadId, assetId } = input;
  const state = uploadId === null && assetId === null ? 'prepared' : 'verified';
  const isRepeat = current?.state === state && current.uploadId === uploadId && current.assetId === assetId;
  if (isRepeat) {
    const { version, revision, createdAt, updatedAt, previousDigest, geometry } = current;
    return withRecordDigest({ ...input, version, revision, state, createdAt, updatedAt, previousDigest, geometry });
  }
  // The clock may have been set back since the first record was written.
  const time = new Date(Math.max(now.getTime(), Date.parse(current?.createdAt ?? '') || 0)).toISOString();
  return withRecordDigest({
    ...input,
    version: JOURNAL_VERSION,
    revision: (current?.revision ?? 0) + 1,
    state,
    createdAt: current?.createdAt ?? time,
    updatedAt: time,
    previousDigest: current?.recordDigest ?? GENESIS_DIGEST,
  });
}

function conflict(): Error {
  return codedError('team_pending_image_journal_conflict');
}

function backpressure(): Error {
  return codedError('team_pending_image_journal_backpressure');
}
