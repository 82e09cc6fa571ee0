import type { ProjectId } from '../../../shared/ids.ts';
import { errorLogService } from '../errorLog/errorLogService.ts';

export interface BoardReferenceSyncFailureReport {
  boardId: ProjectId | null;
  revision?: number | null;
  code: string;
  reason?: string | null;
}

/** Logs the error. Never throws, because the board itself is already saved. */
export function reportBoardReferenceSyncFailure(
  { boardId, revision = null, code, reason = null }: BoardReferenceSyncFailureReport,
  { logError = errorLogService.logError }: { logError?: typeof errorLogService.logError } = {},
): void {
  const context = { boardId: boardId ?? null, revision, code, reason };
  console.warn(`[project:asset-references] ${code}:`, context);
  logError({
    source: 'boardReferenceSyncMarker',
    level: 'warn',
    // The log merges equal messages. The board id keeps those of several boards apart.
    message: `board reference sync marker not recorded: ${code} (${boardId || 'unknown-board'})`,
    context,
  });
}
