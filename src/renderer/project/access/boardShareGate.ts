/**
 * Decides whether a board may be saved through its row. If in doubt, saving stays blocked, because the content may
 * already be in a shared document.
 */

import { readBoardSharingMode } from '../../../shared/board/access/boardSharingMode.ts';
import { normalizeBoardRevision } from '../../../shared/board/rows/boardRevision.ts';
import type { LooseRecord } from '../../../shared/records/looseValues.ts';

export const METADATA_UNAVAILABLE = 'sharing-metadata-unavailable';
export const MODE_NOT_PRIVATE = 'sharing-mode-not-private';
export const STATUS_UNRECOGNIZED = 'sharing-status-unrecognized';
export const SERVER_BOARD_UNSTAMPED = 'server-board-unstamped';

export interface SharingGate {
  readonly blocked: boolean;
  readonly status: unknown;
  readonly sharingMode: unknown;
  readonly reason: string | null;
}

export function decideBoardShareBlocked(board: LooseRecord): SharingGate {
  const status = board.collaborationSharingMetadataStatus ?? board.collaboration_sharing_metadata_status ?? null;
  const sharingMode = readBoardSharingMode(board);
  const reason = blockReasonOf(status, sharingMode, board);
  return Object.freeze({ blocked: reason !== null, status, sharingMode, reason });
}

/**
 * Returns true if a board that is open as a shared document may be saved through its row again: the server reports the
 * row as private, and the account has not changed since the board was opened.
 */
export function canReleaseCollaborationHold({
  userId,
  currentUserId,
  gate,
}: {
  userId: string | null;
  currentUserId: string | null;
  gate: SharingGate;
}): boolean {
  const isPrivate = !gate.blocked && gate.status === 'confirmed' && gate.sharingMode === 'private';
  return isPrivate && userId !== null && userId === currentUserId;
}

function blockReasonOf(status: unknown, mode: unknown, board: LooseRecord): string | null {
  if (status === 'unavailable') return METADATA_UNAVAILABLE;
  if (status === 'confirmed') return mode === 'private' ? null : MODE_NOT_PRIVATE;
  if (status !== null) return STATUS_UNRECOGNIZED;
  return isServerBoard(board) ? SERVER_BOARD_UNSTAMPED : null;
}

/** Only rows from the server have a revision. */
function isServerBoard(board: LooseRecord): boolean {
  return normalizeBoardRevision(board.revision) !== null;
}
