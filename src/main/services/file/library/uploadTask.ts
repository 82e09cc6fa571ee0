/** One upload while the program runs, and the row that windows see of it. */
import type { UploadRow, UploadState } from '../../../../shared/channels/fileLibrary.ts';
import { codeOf } from '../../../../shared/errors/codedError.ts';
import { libraryFileFormat } from '../../../../shared/fileLibrary/boardFileLibraryFilePolicy.ts';
import type { SignedInScope, TransferState } from './libraryServer.ts';
import { publicTransferErrorCode, type TransferRecord } from './transferJournal.ts';

export interface UploadTask {
  record: TransferRecord;
  /** The sign-in that it runs under. */
  scope: SignedInScope;
  state: UploadState;
  /** Of the parts that are stored or on their way. */
  bytes: number;
  checkedBytes: number;
  errorCode: string | null;
  /** Waits for a free place. */
  queued: boolean;
  /** Stops the running attempt. */
  stop: AbortController | null;
  serverState: TransferState | null;
  /** A file that the user chose in place of a lost source; not checked yet. */
  replacement: Pick<TransferRecord, 'sourcePath' | 'identity'> | null;
}

export function taskFrom(record: TransferRecord, scope: SignedInScope): UploadTask {
  return {
    record,
    scope,
    state: record.terminal ?? 'paused',
    bytes: record.terminal === 'registered' ? record.sizeBytes : 0,
    checkedBytes: 0,
    errorCode: record.terminal ? null : (publicTransferErrorCode(record.lastErrorCode) ?? nameRefusal(record)),
    queued: false,
    stop: null,
    serverState: null,
    replacement: null,
  };
}

/** A name that an earlier release took may be refused today; then the source need not be read first. */
function nameRefusal({ admissionRequested, intent, fileName }: TransferRecord): string | null {
  if (admissionRequested || intent !== 'upload') return null;
  try {
    libraryFileFormat(fileName);
    return null;
  } catch (error) {
    return publicTransferErrorCode(codeOf(error));
  }
}

/** Whether a close would interrupt it. */
export function isMoving({ record, queued, stop }: UploadTask): boolean {
  return record.intent === 'upload' && !record.terminal && (queued || stop !== null);
}

export function canCancel({ record, serverState }: UploadTask): boolean {
  const isSettling = serverState === 'completing' || serverState === 'cancel_requested';
  return !record.terminal && record.intent !== 'complete' && !isSettling;
}

export function rowOf(task: UploadTask): UploadRow {
  const { record, state, bytes, errorCode, checkedBytes } = task;
  const { id, boardId, boardName, fileName, sizeBytes, createdAt } = record;
  return {
    ...{ id, boardId, boardName, fileName, sizeBytes, createdAt, bytes, state, errorCode },
    ...(state === 'checking' && { checkedBytes }),
    canCancel: canCancel(task),
    canPause: canCancel(task) && isMoving(task),
    canResume: state === 'paused' || state === 'failed',
    canDismiss: record.terminal !== null,
  };
}
