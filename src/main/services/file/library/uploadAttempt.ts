/**
 * Runs one attempt of an upload: reads and checks the file, registers it on the server, sends the missing parts, and
 * waits until the server has combined them. Every attempt continues with what the server already has.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { codedError, codeOf } from '../../../../shared/errors/codedError.ts';
import { libraryFileFormat } from '../../../../shared/fileLibrary/boardFileLibraryFilePolicy.ts';
import { partCount } from '../../../../shared/fileLibrary/transferParts.ts';
import {
  isTerminal,
  isWaiting,
  type LibraryServer,
  readStoredParts,
  readTransferReceipt,
  type TransferReceipt,
} from './libraryServer.ts';
import { type HttpClient, uploadParts } from './partUploads.ts';
import type { TransferRecord } from './transferJournal.ts';
import { hashSource, openSource, requireUnchanged } from './uploadSource.ts';
import type { UploadTask } from './uploadTask.ts';

export interface UploadAttemptOptions {
  server: LibraryServer;
  fetch: HttpClient;
  /** Persists the task's record. Called before each step that depends on it. */
  save: (task: UploadTask) => Promise<void>;
  isClosing: () => boolean;
  makePreview: (source: TransferRecord) => Promise<Uint8Array | null>;
  pollMs?: number;
}

/** With these codes, the server has certainly not registered the upload. */
const ADMISSION_REFUSALS = [
  ...['file_library_format_unsupported', 'file_library_name_invalid', 'file_library_file_too_large'],
  ...['file_library_checksum_invalid', 'file_library_category_removed', 'file_library_access_denied'],
  'file_library_board_not_found',
];
const NOT_FOUND = 'file_library_upload_not_found';

export function createUploadAttempt({
  server,
  fetch,
  save,
  isClosing,
  makePreview,
  pollMs = 1500,
}: UploadAttemptOptions) {
  return async function attempt(task: UploadTask, signal: AbortSignal): Promise<void> {
    const { record } = task;

    function check(): void {
      server.requireScope(task.scope);
      signal.throwIfAborted();
      if (isClosing()) throw codedError('file_library_paused');
    }

    async function ask(action: string, body: object = { id: record.id }): Promise<[TransferReceipt, unknown]> {
      const answer = await server.call(task.scope, `transfer/${action}`, body);
      const receipt = readTransferReceipt(answer, record);
      task.serverState = receipt.state;
      return [receipt, answer];
    }

    const begin = async () => {
      const { id, boardId, fileName, sizeBytes, checksumSha256, categoryId } = record;
      const [receipt] = await ask('begin', { id, boardId, fileName, sizeBytes, checksumSha256, categoryId });
      return receipt;
    };

    /** Waits until the server has finished its current step. */
    async function settled(first: TransferReceipt): Promise<TransferReceipt> {
      let receipt = first;
      for (let look = 1; isWaiting(receipt.state); look += 1) {
        task.state = receipt.state;
        // The first checks come sooner, because a small file is ready after a second.
        await wait(Math.min(pollMs, Math.ceil(pollMs / 3) * look), undefined, { signal });
        check();
        [receipt] = await ask('status');
        check();
        if (receipt.errorCode && isWaiting(receipt.state)) throw codedError(receipt.errorCode);
      }
      return receipt;
    }

    async function finish({ state }: Pick<TransferReceipt, 'state'>): Promise<void> {
      if (!isTerminal(state)) throw codedError('file_library_receipt_invalid');
      record.terminal = state;
      record.lastErrorCode = null;
      await save(task);
      task.state = state;
      task.errorCode = null;
      if (state === 'registered') task.bytes = record.sizeBytes;
    }

    async function cancel(): Promise<void> {
      if (!record.admissionRequested) return finish({ state: 'cancelled' });
      const known = await ask('status').then(
        ([receipt]) => receipt,
        (error) => {
          if (codeOf(error) === NOT_FOUND) return null;
          throw error;
        },
      );
      // If the answer to the registration was lost, it may still arrive on the server later. Repeat it and then cancel
      // it. If the server refuses it, for example because the project was deleted, there is nothing to cancel.
      const receipt =
        known ??
        (await begin().catch((error) => {
          if (ADMISSION_REFUSALS.includes(codeOf(error) ?? '')) return null;
          throw error;
        }));
      if (!receipt) return finish({ state: 'cancelled' });
      const [last] = isTerminal(receipt.state) ? [receipt] : await ask('cancel');
      await finish(await settled(last));
    }

    async function findAdmission(): Promise<TransferReceipt | null> {
      if (!record.checksumSha256) return null;
      try {
        const [receipt] = await ask('status');
        return receipt;
      } catch (error) {
        if (codeOf(error) !== NOT_FOUND) throw error;
        if (record.intent !== 'complete') return null;
        // The upload expired on the server before it was complete. Let the user start it again or cancel it: otherwise
        // every retry would fail here, and the row would stay forever.
        record.intent = 'upload';
        await save(task);
        throw error;
      }
    }

    async function admit(): Promise<TransferReceipt> {
      const isFirst = !record.admissionRequested;
      record.admissionRequested = true;
      await save(task);
      check();
      try {
        return await begin();
      } catch (error) {
        const code = codeOf(error) ?? '';
        if (isFirst && ADMISSION_REFUSALS.includes(code)) {
          record.admissionRequested = false;
          await save(task);
        }
        if (code !== 'file_library_category_removed' || !record.categoryId) throw error;
        // The category was deleted after the file had been queued, so every retry would fail. Upload the file without
        // a category instead.
        record.categoryId = null;
        return admit();
      }
    }

    check();
    if (record.intent === 'cancel') return cancel();
    const found = await findAdmission();
    const admission = found && (await settled(found));
    if (admission && isTerminal(admission.state)) return finish(admission);
    if (record.intent === 'complete') {
      record.intent = 'upload';
      await save(task);
    }

    task.state = 'checking';
    task.checkedBytes = 0;
    libraryFileFormat(record.fileName);
    const source = { ...record, ...task.replacement };
    const handle = await openSource(source);
    try {
      const preview = makePreview(source);
      const hashes = await hashSource(handle, {
        signal,
        onProgress: (bytes) => {
          task.checkedBytes = bytes;
        },
      });
      await requireUnchanged(handle, source);
      check();
      const isSame =
        hashes.bytes === record.sizeBytes && (!record.checksumSha256 || hashes.sha256 === record.checksumSha256);
      if (!isSame) throw codedError('file_library_source_changed');
      record.sourcePath = source.sourcePath;
      record.identity = source.identity;
      task.replacement = null;
      record.checksumSha256 = hashes.sha256;
      await save(task);
      check();

      const isNew = !admission && !record.admissionRequested;
      const admitted = await settled(admission ?? (await admit()));
      if (isTerminal(admitted.state)) return await finish(admitted);
      check();
      const stored = isNew ? new Map<number, number>() : await resume();
      if (!stored) return;
      task.bytes = stored.values().reduce((sum, bytes) => sum + bytes, 0);
      task.state = 'uploading';
      task.errorCode = null;
      const numbers = Array.from({ length: partCount(record.sizeBytes) }, (_, index) => index + 1);
      await uploadParts({
        transferId: record.id,
        source,
        handle,
        hashes,
        preview,
        stored,
        signal,
        check,
        fetch,
        pending: numbers.filter((number) => !stored.has(number)),
        call: (action, body) => server.call(task.scope, action, body),
        onProgress: (bytes) => {
          task.bytes = bytes;
        },
      });
      await requireUnchanged(handle, source);
      check();
      await complete();
    } finally {
      await handle.close().catch(() => {}); // The file was only read.
    }

    /** Returns the parts that the server has, or null if the upload is already complete. */
    async function resume(): Promise<Map<number, number> | null> {
      const [receipt, answer] = await ask('resume');
      check();
      if (!isTerminal(receipt.state)) return readStoredParts(answer, record.sizeBytes);
      await finish(receipt);
      return null;
    }

    async function complete(): Promise<void> {
      record.intent = 'complete';
      await save(task);
      check();
      task.state = 'completing';
      const [asked] = await ask('complete');
      const result = await settled(asked);
      if (result.state !== 'uploading') return finish(result);
      record.intent = 'upload';
      await save(task);
      throw codedError(result.errorCode ?? 'file_library_parts_incomplete');
    }
  };
}
