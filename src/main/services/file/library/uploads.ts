/** All uploads from this computer to file libraries: the queue, the user's actions, and continuing after a restart. */

import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { createSingleFlight } from '../../../../shared/async/singleFlight.ts';
import type { LibraryFileAction, UploadRow } from '../../../../shared/channels/fileLibrary.ts';
import { codedError, codeOf } from '../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { MAX_LIBRARY_FILE_BYTES } from '../../../../shared/limits.ts';
import { isNetworkFailure } from '../../../utils/http.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';
import type { LibraryServer, SignedInScope } from './libraryServer.ts';
import type { HttpClient } from './partUploads.ts';
import { publicTransferErrorCode, type TransferJournal, type TransferRecord } from './transferJournal.ts';
import { createUploadAttempt } from './uploadAttempt.ts';
import { sourceIdentity } from './uploadSource.ts';
import { canCancel, isMoving, rowOf, taskFrom, type UploadTask } from './uploadTask.ts';

export interface UploadsOptions {
  server: LibraryServer;
  journal: TransferJournal;
  fetch: HttpClient;
  isClosing: () => boolean;
  makePreview?: (source: TransferRecord) => Promise<Uint8Array | null>;
  pollMs?: number;
  maxRows?: number;
}

export interface NewUploads {
  boardId: ProjectId;
  boardName?: string;
  categoryId: string | null;
  paths: readonly string[];
  /** The names of files that get another name in the library, by their path. */
  names?: Readonly<Record<string, string>>;
}

type RemoteUpload = z.infer<typeof remoteUpload>;

const MAX_ACTIVE = 3;
const MAX_FILES = 20;
const REMOTE_BUSY_MS = 5000;
const REMOTE_IDLE_MS = 60_000;
const FIRST_RETRY_MS = 10_000;
const LONGEST_RETRY_MS = 5 * 60_000;
/** Nothing was refused, so the same request can succeed later. */
const CONNECTION_CODES = [
  'paid_ai_server_timeout',
  'file_library_part_failed',
  'upload_stalled',
  'file_library_storage_unavailable',
];

const remoteUpload = z.object({
  id: z.string(),
  boardId: z.string(),
  fileName: z.string(),
  sizeBytes: z.int().min(1).max(MAX_LIBRARY_FILE_BYTES),
  state: z.enum(['preparing', 'uploading', 'completing', 'cancel_requested']),
  errorCode: z.string().nullish(),
});
const remoteUploads = z.object({ uploads: z.array(z.unknown()).max(100) });

export function createUploads({
  server,
  journal,
  fetch,
  isClosing,
  makePreview = async () => null,
  pollMs,
  maxRows = 500, // Users upload whole folders of drawings at once.
}: UploadsOptions) {
  const tasks = new Map<string, UploadTask>();
  const running = new Map<UploadTask, Promise<void>>();
  /** Records whose last write is not confirmed yet, each with a marker of that write. */
  const unsaved = new Map<string, { task: UploadTask }>();
  const loaded = new Set<string>();
  const loading = createSingleFlight<void>();
  const remote = { uploads: new Map<string, RemoteUpload>(), owner: '', askedAt: 0, isAsking: false };
  const attempt = createUploadAttempt({ server, fetch, save, isClosing, makePreview, pollMs });

  async function save(task: UploadTask): Promise<void> {
    const mark = { task };
    unsaved.set(task.record.id, mark);
    await journal.put(task.record);
    if (unsaved.get(task.record.id) === mark) unsaved.delete(task.record.id);
  }

  /**
   * Uploads that were interrupted by closing the program continue automatically. Failed and paused ones wait for the
   * user.
   */
  async function load(scope: SignedInScope): Promise<void> {
    const key = ownerKey(scope);
    if (loaded.has(key)) return;
    await loading.run(key, async () => {
      // The files of the records have random names, so the folder doesn't keep the order of the queue.
      const records = (await journal.list(scope.userId)).sort((a, b) => a.createdAt.localeCompare(b.createdAt));
      server.requireScope(scope);
      for (const record of records) {
        const known = tasks.get(record.id);
        if (known) {
          continueSuspended(known, scope);
          continue;
        }
        const task = taskFrom(record, scope);
        tasks.set(record.id, task);
        if (!record.terminal && !task.errorCode && !record.paused) queue(task);
      }
      loaded.add(key);
    });
    pump();
  }

  function queue(task: UploadTask): void {
    clearTimeout(task.retryTimer ?? undefined);
    task.isSuspended = false;
    task.queued = true;
    task.state = task.record.intent === 'cancel' ? 'cancel_requested' : 'queued';
    task.errorCode = null;
  }

  function pump(): void {
    for (const task of tasks.values()) {
      if (isClosing() || running.size >= MAX_ACTIVE) return;
      if (!task.queued || running.has(task) || !server.isCurrent(task.scope)) continue;
      task.queued = false;
      running.set(
        task,
        run(task).finally(() => {
          running.delete(task);
          pump();
        }),
      );
    }
  }

  async function run(task: UploadTask): Promise<void> {
    const stop = new AbortController();
    task.stop = stop;
    try {
      await attempt(task, stop.signal);
    } catch (error) {
      // From here on, the row offers to try again.
      task.stop = null;
      const isStopped = stop.signal.aborted || isClosing() || !server.isCurrent(task.scope);
      // If a cancellation is waiting for the end of this attempt, it has already set the state.
      if (!task.queued) task.state = isStopped ? 'paused' : 'failed';
      // The session can be lost before its listeners are called.
      if (!server.isCurrent(task.scope) && !isClosing() && !task.record.paused) task.isSuspended = true;
      if (isStopped) return;
      task.errorCode = publicTransferErrorCode(codeOf(error) ?? 'file_library_transfer_failed');
      if (task.record.terminal) return;
      if (isConnectionFailure(error)) retryLater(task);
      else await keepErrorCode(task);
      return;
    }
    task.stop = null;
    task.lostConnections = 0;
    const isObsolete = task.isReplaced && task.record.terminal === 'cancelled';
    if (isObsolete) await remove(task).catch(() => {}); // If this fails, the user can remove the row.
  }

  /** The row shows the failure meanwhile, so that the user can also try again at once. */
  function retryLater(task: UploadTask): void {
    // Users who are asked to try again would upload the file a second time. After a cancellation, they must not read that
    // the upload continues.
    const isCanceling = task.record.intent === 'cancel';
    task.errorCode = isCanceling ? 'file_library_cancel_retrying' : 'file_library_retrying';
    const delay = Math.min(FIRST_RETRY_MS * 2 ** task.lostConnections, LONGEST_RETRY_MS);
    task.lostConnections += 1;
    // If the session is lost meanwhile, the upload is paused and the timer does nothing.
    task.isSuspended = true;
    task.retryTimer = setTimeout(() => {
      if (task.state !== 'failed' || isClosing() || tasks.get(task.record.id) !== task) return;
      queue(task);
      pump();
    }, delay);
    task.retryTimer.unref();
  }

  function continueSuspended(task: UploadTask, scope: SignedInScope): void {
    if (!task.isSuspended || task.record.terminal || task.record.userId !== scope.userId) return;
    task.scope = scope;
    queue(task);
  }

  async function keepErrorCode(task: UploadTask): Promise<void> {
    task.record.lastErrorCode = task.errorCode;
    await journal.put(task.record).catch(() => {}); // Ignore errors: this only determines whether the next start tries again automatically.
  }

  function pause(task: UploadTask): void {
    task.queued = false;
    task.stop?.abort();
    if (!task.record.terminal) task.state = 'paused';
  }

  /** Updates the uploads of this account on other computers. If it fails, the rows keep showing the last answer. */
  async function refreshRemote(scope: SignedInScope, watching: boolean): Promise<void> {
    const owner = ownerKey(scope);
    const interval = watching || remote.uploads.size > 0 ? REMOTE_BUSY_MS : REMOTE_IDLE_MS;
    const isRecent = remote.isAsking || Date.now() - remote.askedAt < interval;
    if (remote.owner === owner && isRecent) return;
    Object.assign(remote, { owner, askedAt: Date.now(), isAsking: true });
    try {
      const { data } = remoteUploads.safeParse(await server.call(scope, 'transfer/active', {}));
      if (!data || remote.owner !== owner) return;
      const uploads = data.uploads.flatMap((entry) => remoteUpload.safeParse(entry).data ?? []);
      remote.uploads = new Map(uploads.map((upload) => [upload.id, upload]));
      for (const { id, state } of uploads) {
        const task = tasks.get(id);
        if (task?.record.userId === scope.userId) task.serverState = state;
      }
    } catch {
      // The uploads of this computer must be shown without a connection too.
    } finally {
      if (remote.owner === owner) remote.isAsking = false;
    }
  }

  async function cancelRemote(scope: SignedInScope, id: string): Promise<void> {
    if (!remote.uploads.has(id) || remote.owner !== ownerKey(scope)) throw codedError('file_library_upload_not_found');
    await server.call(scope, 'transfer/cancel', { id });
    remote.uploads.delete(id);
    remote.askedAt = 0;
  }

  async function remove({ record: { userId, id } }: UploadTask): Promise<void> {
    await journal.remove(userId, id);
    tasks.delete(id);
    // The server's last answer may still contain the upload, which would then appear as one of another computer.
    remote.uploads.delete(id);
  }

  /** Returns false if this is another file, or another version of it, so that the sent parts can't be used. */
  async function replaceSource(task: UploadTask, path: string): Promise<boolean> {
    const { sizeBytes, sourcePath } = task.record;
    const status = await files.lstat(path);
    const isSame = status.size === sizeBytes && nameOf(path) === nameOf(sourcePath);
    if (isSame) task.replacement = { sourcePath: path, identity: sourceIdentity(status) };
    return isSame;
  }

  async function cancel(scope: SignedInScope, task: UploadTask): Promise<void> {
    if (!canCancel(task)) throw codedError('file_library_completion_in_progress');
    task.record.intent = 'cancel';
    // Abort before saving the record. Otherwise the attempt could complete the upload meanwhile, and the file would
    // appear anyway.
    task.stop?.abort();
    await start(scope, task);
  }

  async function start(scope: SignedInScope, task: UploadTask): Promise<void> {
    task.record.paused = false;
    await save(task);
    task.scope = server.requireScope(scope);
    queue(task);
    pump();
  }

  /** Uploads the current version of the file, or another file, in place of an upload that can't continue. */
  async function startOver(scope: SignedInScope, task: UploadTask, path: string): Promise<void> {
    const { boardId, boardName, categoryId, sourcePath, fileName } = task.record;
    const names = nameOf(path) === nameOf(sourcePath) ? { [path]: fileName } : {};
    if (!canCancel(task)) throw codedError('file_library_completion_in_progress');
    // Set this first: the new upload takes the row of the old one, also if the list is full.
    task.isReplaced = true;
    try {
      await enqueue(scope, { boardId, boardName, categoryId, paths: [path], names });
    } catch (error) {
      task.isReplaced = false;
      // If the file was moved meanwhile, the row must offer to choose it again.
      if (codeOf(error) === 'ENOENT') task.errorCode = 'ENOENT';
      throw error;
    }
    await cancel(scope, task);
  }

  async function enqueue(
    scope: SignedInScope,
    { boardId, boardName = '', categoryId, paths, names = {} }: NewUploads,
  ): Promise<string[]> {
    server.requireScope(scope);
    if (!boardId || paths.length < 1 || paths.length > MAX_FILES) throw codedError('file_library_input_invalid');
    if (paths.length > (await countFreeRows(scope))) throw codedError('file_library_queue_full');
    // One invalid file refuses the whole selection, before anything is queued.
    const sources = await Promise.all(
      paths.map(async (sourcePath) => {
        if (!files.isAbsolute(sourcePath)) throw codedError('file_library_source_invalid');
        const status = await files.lstat(sourcePath);
        return { sourcePath, identity: sourceIdentity(status), sizeBytes: status.size };
      }),
    );
    await dismissFinished(scope, paths.length);
    const ids: string[] = [];
    try {
      for (const source of sources) {
        const record: TransferRecord = {
          version: 1,
          userId: scope.userId,
          id: randomUUID(),
          boardId,
          boardName,
          categoryId,
          ...source,
          fileName: names[source.sourcePath] ?? nameOf(source.sourcePath),
          checksumSha256: null,
          intent: 'upload',
          admissionRequested: false,
          terminal: null,
          createdAt: new Date().toISOString(),
          lastErrorCode: null,
          paused: false,
        };
        const task = taskFrom(record, scope);
        await save(task).catch((error) => {
          // The upload was not queued, so closing the program must not try to save it again.
          unsaved.delete(record.id);
          throw error;
        });
        server.requireScope(scope);
        queue(task);
        tasks.set(record.id, task);
        ids.push(record.id);
      }
    } finally {
      pump();
    }
    return ids;
  }

  const rowsOf = ({ userId }: SignedInScope) =>
    [...tasks.values()].filter((task) => task.record.userId === userId && !task.isReplaced);

  /** Finished uploads don't count, because new ones replace them in the list. */
  async function countFreeRows(scope: SignedInScope): Promise<number> {
    await load(scope);
    return Math.max(0, maxRows - rowsOf(scope).filter(({ record }) => !record.terminal).length);
  }

  /** Removes the oldest finished uploads from the list if new ones need their place. */
  async function dismissFinished(scope: SignedInScope, needed: number): Promise<void> {
    const rows = rowsOf(scope);
    const finished = rows
      .filter(({ record }) => record.terminal)
      .sort((a, b) => a.record.createdAt.localeCompare(b.record.createdAt));
    for (const task of finished.slice(0, Math.max(0, rows.length + needed - maxRows))) await remove(task);
  }

  server.onAccountChange(() => {
    for (const task of tasks.values()) {
      if (server.isCurrent(task.scope)) continueSuspended(task, task.scope);
      else {
        if (task.queued || task.stop?.signal.aborted === false) task.isSuspended = true;
        pause(task);
      }
    }
    pump();
    remote.uploads.clear();
    remote.askedAt = 0;
  });

  return {
    async rows(scope: SignedInScope, { watching }: { watching: boolean }): Promise<UploadRow[]> {
      await load(scope);
      void refreshRemote(scope, watching);
      const own = tasks.values().filter(({ record }) => record.userId === scope.userId);
      const others = remote.uploads.values().filter(({ id }) => !tasks.has(id));
      return [...own.map(rowOf), ...others.map(remoteRow)];
    },

    enqueue,
    countFreeRows,

    async action(scope: SignedInScope, id: string, action: LibraryFileAction, path?: string): Promise<void> {
      server.requireScope(scope);
      await load(scope);
      const task = tasks.get(id);
      if (task?.record.userId !== scope.userId) {
        if (action !== 'cancel') throw codedError('file_library_upload_not_found');
        return cancelRemote(scope, id);
      }
      const { record } = task;
      // A paused attempt may still be waiting for its last request. The next one starts after it.
      const isRunning = task.queued || task.stop?.signal.aborted === false;
      if (action === 'dismiss') {
        if (!record.terminal) throw codedError('file_library_upload_not_terminal');
        await remove(task);
      } else if (action === 'cancel') {
        await cancel(scope, task);
      } else if (action === 'pause') {
        if (!isMoving(task) || !canCancel(task)) throw codedError('file_library_action_invalid');
        record.paused = true;
        pause(task);
        await save(task);
      } else if (isRunning || record.terminal) {
        throw codedError('file_library_action_invalid');
      } else if (action === 'restart') {
        await startOver(scope, task, task.replacement?.sourcePath ?? record.sourcePath);
      } else if (action !== 'resume') {
        throw codedError('file_library_action_invalid');
      } else if (path && !(await replaceSource(task, path))) {
        await startOver(scope, task, path);
      } else {
        await start(scope, task);
      }
    },

    moving: () => tasks.values().reduce((sum, task) => sum + Number(isMoving(task) && server.isCurrent(task.scope)), 0),

    /** Stops all uploads and waits until their records are on disk. The next start continues them. */
    async stop(): Promise<void> {
      for (const task of tasks.values()) pause(task);
      await Promise.all(running.values());
      await Promise.all([...unsaved.values()].map(({ task }) => save(task)));
      await journal.flush();
    },
    hasUnsaved: () => unsaved.size > 0,
  };
}

/** Macs store Korean file names in decomposed form, which Windows would show as separate letters. */
function nameOf(path: string): string {
  return files.basename(path).normalize('NFC');
}

function isConnectionFailure(error: unknown): boolean {
  const { status } = error as { status?: unknown };
  return isNetworkFailure(error) || Number(status) >= 500 || CONNECTION_CODES.includes(codeOf(error) ?? '');
}

function ownerKey({ userId, generation }: SignedInScope): string {
  return `${userId}:${generation}`;
}

function remoteRow({ id, boardId, fileName, sizeBytes, state, errorCode = null }: RemoteUpload): UploadRow {
  return {
    id,
    boardId,
    fileName,
    sizeBytes,
    bytes: 0,
    errorCode,
    state: state === 'uploading' ? 'remote_upload' : state,
    canCancel: state === 'preparing' || state === 'uploading',
    canPause: false,
    canResume: false,
    canDismiss: false,
  };
}
