/**
 * The stored sharing mode answers two different questions: whether the content is in the database row or in the
 * collaboration document, and whether other people may access the board. There is a function for each question.
 */
import type { LooseRecord } from '../../records/looseValues.ts';

export const KNOWN_BOARD_SHARING_MODES = Object.freeze(['private', 'preparing', 'solo', 'shared'] as const);

export type BoardSharingMode = (typeof KNOWN_BOARD_SHARING_MODES)[number];

export function isKnownBoardSharingMode(mode: unknown): mode is BoardSharingMode {
  return (KNOWN_BOARD_SHARING_MODES as readonly unknown[]).includes(mode);
}

/** Returns whether the content is in the collaboration document. */
export function isCollaborationBodyMode(mode: unknown): mode is 'solo' | 'shared' {
  return mode === 'solo' || mode === 'shared';
}

export function isSharedWithOthersMode(mode: unknown): mode is 'shared' {
  return mode === 'shared';
}

/**
 * Returns whether the content may no longer be saved through the row. In "preparing", the document may not exist yet.
 */
export function isCollaborationOwnedMode(mode: unknown): mode is 'preparing' | 'solo' | 'shared' {
  return mode === 'preparing' || isCollaborationBodyMode(mode);
}

export function isUnsharedCollaborationBodyMode(mode: unknown): mode is 'solo' {
  return mode === 'solo';
}

/** Also accepts receipts that only contain `sharingEnabled`. */
export function isCollaborationBodyAccessReceipt(receipt: LooseRecord | null | undefined): boolean {
  return receipt?.sharingEnabled === true || isCollaborationBodyMode(receipt?.sharingMode);
}

/** Returns the stored mode unchanged, even if this version doesn't know it. */
export function readBoardSharingMode(board: LooseRecord | null | undefined): unknown {
  return board?.collaborationSharingMode ?? board?.collaboration_sharing_mode ?? null;
}

/**
 * Returns whether other people may have added files to the board. Their files stay in their storage, even after sharing
 * has ended. The version counts how often sharing was started or ended.
 */
export function mayHaveFilesOfOthers(board: LooseRecord | null | undefined): boolean {
  return (
    isCollaborationBodyMode(readBoardSharingMode(board)) || Number(board?.collaborationSharingStateVersion ?? 0) > 0
  );
}

export function isBoardSharingMetadataConfirmed(board: LooseRecord | null | undefined): boolean {
  const status = board?.collaborationSharingMetadataStatus ?? board?.collaboration_sharing_metadata_status;
  return status === 'confirmed';
}
