/** The state of one upload while the program is running, and the row that windows show for it. */
import type { UploadRow, UploadState } from '../../../../shared/channels/fileLibrary.ts';
import { codeOf } from '../../../../shared/errors/codedError.ts';
import { libraryFileFormat } from '../../../../shared/fileLibrary/boardFileLibraryFilePolicy.ts';
import type { SignedInScope, TransferState } from './libraryServer.ts';
import { publicTransferErrorCode, type TransferRecord } from './transferJournal.ts';

export interface UploadTask {
  record: TransferRecord;
  /** The account scope in which the upload runs. */
  scope: SignedInScope;
  state: UploadState;
  /** The number of bytes in parts that are stored or being sent. */
  bytes: number;
  checkedBytes: number;
  errorCode: string | null;
  /** True while the upload waits for a free slot. */
  queued: boolean;
  /** Aborts the running attempt. */
  stop: AbortController | null;
  /**
   * True if a lost session or connection has stopped the upload. It continues when the same user's session is usable
   * again.
   */
  isSuspended: boolean;
  /** The number of attempts in a row that had no connection. */
  lostConnections: number;
  /** Starts the next attempt after a lost connection. */
  retryTimer: NodeJS.Timeout | null;
  serverState: TransferState | null;
  /** A file that the user has selected to replace a missing source. It is not checked yet. */
  replacement: Pick<TransferRecord, 'sourcePath' | 'identity'> | null;
  /** True if a new upload has replaced this one, which is then removed from the list as soon as it is canceled. */
  isReplaced: boolean;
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
    isSuspended: false,
    lostConnections: 0,
    retryTimer: null,
    serverState: null,
    replacement: null,
    isReplaced: false,
  };
}

/** A name from an earlier release may not be allowed any more. In that case, the source need not be read first. */
function nameRefusal({ admissionRequested, intent, fileName }: TransferRecord): string | null {
  if (admissionRequested || intent !== 'upload') return null;
  try {
    libraryFileFormat(fileName);
    return null;
  } catch (error) {
    return publicTransferErrorCode(codeOf(error));
  }
}

/** Returns whether closing the program would interrupt the upload. */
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
    id,
    boardId,
    boardName,
    fileName,
    sizeBytes,
    createdAt,
    bytes,
    state,
    errorCode,
    ...(state === 'checking' && { checkedBytes }),
    canCancel: canCancel(task),
    canPause: canCancel(task) && isMoving(task),
    canResume: state === 'paused' || state === 'failed',
    canDismiss: record.terminal !== null,
  };
}
