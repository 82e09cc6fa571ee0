import { type CodedError, codedError } from '../../errors/codedError.ts';

/** The failure of every board write, with the facts that the server told beside its code. */
export interface BoardWriteError extends CodedError {
  boardId?: string;
  projectId?: string;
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
  return codedError(code, { ...details, message: message || code });
}
