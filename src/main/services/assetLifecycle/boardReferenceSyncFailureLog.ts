import { errorLogService } from '../errorLog/errorLogService.ts';

export interface BoardReferenceSyncFailureReport {
  boardId: string | null;
  revision?: number | null;
  code: string;
  reason?: string | null;
}

/** Never fails: the board itself is safe either way. */
export function reportBoardReferenceSyncFailure(
  { boardId, revision = null, code, reason = null }: BoardReferenceSyncFailureReport,
  { logError = errorLogService.logError }: { logError?: typeof errorLogService.logError } = {},
): void {
  const context = { boardId: boardId ?? null, revision, code, reason };
  console.warn(`[project:asset-references] ${code}:`, context);
  logError({
    source: 'boardReferenceSyncMarker',
    level: 'warn',
    // The log merges equal messages, and the boards of a failing save arrive together.
    message: `board reference sync marker not recorded: ${code} (${boardId || 'unknown-board'})`,
    context,
  });
}
