/*
 * Builds the error object for board writes by adding optional server details to codedError, so
 * that callers can tell failures apart by their code.
 */
import { type CodedError, codedError } from '../../errors/codedError.ts';
import type { FolderId, ProjectId } from '../../ids.ts';

/** The error of all board writes, with the details from the server. */
export interface BoardWriteError extends CodedError {
  boardId?: ProjectId;
  projectId?: FolderId;
  serverRevision?: number | null;
  serverUpdatedAt?: string | null;
  currentProjectId?: string | null;
  currentBoardFolderId?: string | null;
  currentRealProjectId?: string | null;
  notLiveAssetCount?: number | null;
}

export function createBoardWriteError(
  code: string,
  message?: string,
  details: Omit<BoardWriteError, keyof CodedError> = {},
): BoardWriteError {
  // message comes after the spread so that details can't replace it; an empty one falls back to
  // the code.
  return codedError(code, { ...details, message: message || code });
}
