/**
 * One stored mode answers two questions: is the body the row or the collaboration document, and can others come in?
 * Readers say which one they ask by the predicate they choose.
 */
import type { LooseRecord } from '../../records/looseValues.ts';

export const KNOWN_BOARD_SHARING_MODES = Object.freeze(['private', 'preparing', 'solo', 'shared'] as const);

export type BoardSharingMode = (typeof KNOWN_BOARD_SHARING_MODES)[number];

export function isKnownBoardSharingMode(mode: unknown): mode is BoardSharingMode {
  return (KNOWN_BOARD_SHARING_MODES as readonly unknown[]).includes(mode);
}

/** The collaboration document is the body. */
export function isCollaborationBodyMode(mode: unknown): mode is 'solo' | 'shared' {
  return mode === 'solo' || mode === 'shared';
}

export function isSharedWithOthersMode(mode: unknown): mode is 'shared' {
  return mode === 'shared';
}

/** The row save no longer owns the body, although the document may not exist yet. */
export function isCollaborationOwnedMode(mode: unknown): mode is 'preparing' | 'solo' | 'shared' {
  return mode === 'preparing' || isCollaborationBodyMode(mode);
}

export function isUnsharedCollaborationBodyMode(mode: unknown): mode is 'solo' {
  return mode === 'solo';
}

/** A receipt that only says that sharing is on counts as that of a shared board. */
export function isCollaborationBodyAccessReceipt(receipt: LooseRecord | null | undefined): boolean {
  return receipt?.sharingEnabled === true || isCollaborationBodyMode(receipt?.sharingMode);
}

/** As stamped, known to this release or not. */
export function readBoardSharingMode(board: LooseRecord | null | undefined): unknown {
  return board?.collaborationSharingMode ?? board?.collaboration_sharing_mode ?? null;
}

export function isBoardSharingMetadataConfirmed(board: LooseRecord | null | undefined): boolean {
  const status = board?.collaborationSharingMetadataStatus ?? board?.collaboration_sharing_metadata_status;
  return status === 'confirmed';
}
