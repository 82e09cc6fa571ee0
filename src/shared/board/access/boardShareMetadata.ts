/** Loads whether the account's own boards are shared, and adds that to the board records. */

import { codeOf } from '../../errors/codedError.ts';
import type { ProjectId } from '../../ids.ts';
import { isRecord, type LooseRecord } from '../../records/looseValues.ts';
import { slicesOf } from '../../records/slices.ts';
import type { BoardDataClient } from '../saving/boardDataClient.ts';
import { type BoardSharingMode, isKnownBoardSharingMode } from './boardSharingMode.ts';

export const CONFIRMED_STATUS = 'confirmed';
export const NOT_FOUND_STATUS = 'not_found';
export const UNAVAILABLE_STATUS = 'unavailable';
/**
 * The most ids sent in one call; 151 boards take two calls.
 */
export const MAX_BOARD_IDS = 150;
/** The sharing mode was written by a newer version. Until it is known, the board can't be edited. */
export const UNSUPPORTED_SHARING_MODE_REASON = 'sharing-mode-unsupported';

/**
 * Mode and version are set only if the status is "confirmed", and `reason` only if it is
 * "unavailable". For "not_found", all three are null.
 */
export interface BoardShareMetadata {
  status: typeof CONFIRMED_STATUS | typeof NOT_FOUND_STATUS | typeof UNAVAILABLE_STATUS;
  sharingMode: BoardSharingMode | null;
  sharingStateVersion: number | null;
  reason: string | null;
}

/**
 * Keyed by board id. Each requested id has an entry, even after a failure.
 */
export type BoardShareStates = Map<string, BoardShareMetadata>;

/**
 * Loads the share states and never throws. Boards without a valid response are "unavailable". A failed request doesn't
 * affect the boards of other requests.
 */
export async function readOwnedBoardShareMetadata(
  client: BoardDataClient | null | undefined,
  boardRows: unknown,
): Promise<BoardShareStates> {
  const ids = distinctIds(boardRows);
  // Without a usable client, callers still get an entry for each board.
  if (typeof client?.rpc !== 'function') return allUnavailable(ids, 'client-unavailable');
  const states: BoardShareStates = new Map();
  // Batches are requested one after another, not in parallel.
  for (const batch of slicesOf(ids, MAX_BOARD_IDS)) {
    for (const [id, state] of await readBatch(client, batch)) states.set(id, state);
  }
  return states;
}

/**
 * Returns a copy. Without metadata, the board is marked unavailable and earlier sharing values are
 * overwritten with null. The reason isn't copied.
 */
export function applyOwnedBoardShareMetadata<Board extends object>(board: Board, metadata?: BoardShareMetadata | null) {
  const { status, sharingMode, sharingStateVersion } = metadata ?? unavailable('missing-receipt');
  return {
    ...board,
    collaborationSharingMetadataStatus: status,
    collaborationSharingMode: sharingMode,
    collaborationSharingStateVersion: sharingStateVersion,
  };
}

/**
 * Checks the response. Rows may be missing, but if any row is repeated, unknown or out of order, the whole response is
 * rejected.
 */
export function normalizeOwnedBoardShareStates(boardIds: readonly string[], data: unknown): BoardShareStates {
  // More rows than ids would have to include a repeated or unknown board.
  if (!Array.isArray(data) || data.length > boardIds.length) return allUnavailable(boardIds, 'receipt-invalid');
  // Start with all boards missing, so that those without a row keep this reason.
  const states = allUnavailable(boardIds, 'missing-receipt');
  let lastPosition = -1;
  for (const row of data) {
    const id = isRecord(row) ? row.board_id : null;
    const position = typeof id === 'string' ? boardIds.indexOf(id) : -1;
    // Positions must strictly increase. For the ids a, b and the rows b, a, the positions are 1
    // and then 0, so the response is rejected. An unknown id has position -1, which fails even for
    // the first row.
    if (position <= lastPosition) return allUnavailable(boardIds, 'receipt-invalid');
    lastPosition = position;
    // Invalid content affects just this board, unlike an invalid order.
    states.set(id as string, normalizeOwnedBoardShareState(id as string, row));
  }
  return states;
}

export function normalizeOwnedBoardShareState(
  boardId: ProjectId,
  row: LooseRecord | null | undefined,
): BoardShareMetadata {
  if (!isRecord(row) || row.board_id !== boardId) return unavailable('receipt-invalid');
  const { status, sharing_mode: mode, sharing_state_version: version } = row;
  // A missing board can't have a mode or version. Even version 0 counts as a contradiction,
  // because only null and undefined are skipped.
  if (status === 'not_found') {
    return (mode ?? version ?? null) === null
      ? { status: NOT_FOUND_STATUS, sharingMode: null, sharingStateVersion: null, reason: null }
      : unavailable('receipt-invalid');
  }
  // Another status is passed on as the reason, so callers can see what the server reported.
  if (status !== 'ready') return unavailable(typeof status === 'string' && status ? status : 'receipt-invalid');
  // Nothing is converted: the string "3" is invalid, while 0 is valid.
  if (!Number.isSafeInteger(version) || (version as number) < 0) return unavailable('receipt-invalid');
  if (!isKnownBoardSharingMode(mode)) {
    // An unknown name such as "public" may come from a newer version; a blank or non-string mode
    // is simply invalid.
    return unavailable(typeof mode === 'string' && mode.trim() ? UNSUPPORTED_SHARING_MODE_REASON : 'receipt-invalid');
  }
  return { status: CONFIRMED_STATUS, sharingMode: mode, sharingStateVersion: version as number, reason: null };
}

async function readBatch(client: BoardDataClient, ids: readonly string[]): Promise<BoardShareStates> {
  try {
    const { data, error } = await client.rpc('list_owned_board_share_states', { p_board_ids: ids });
    // Handles a returned error like a rejected call, so both end in the catch below.
    if (error) throw error;
    return normalizeOwnedBoardShareStates(ids, data);
  } catch (error) {
    // Covers only the ids of this batch, so the caller can continue with the next one.
    return allUnavailable(ids, codeOf(error) ?? 'request-failed');
  }
}

function allUnavailable(ids: readonly string[], reason: string): BoardShareStates {
  return new Map(ids.map((id) => [id, unavailable(reason)]));
}

function unavailable(reason: string): BoardShareMetadata {
  return { status: UNAVAILABLE_STATUS, sharingMode: null, sharingStateVersion: null, reason };
}

/**
 * Keeps the order of first occurrence. Responses are checked against this order, and a repeated id
 * would make positions ambiguous. Anything but an array gives an empty list, and then no request
 * is sent.
 */
function distinctIds(rows: unknown): string[] {
  const ids = (Array.isArray(rows) ? rows : []).map((row) => (isRecord(row) ? row.id : null));
  return [...new Set(ids.filter((id): id is string => typeof id === 'string' && id !== ''))];
}
