/** Validates the claims that are sent with a new board. Claims of another board make the creation fail. */

import type { ReferenceClaimSet } from '../../../shared/channels/board.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { isRecord } from '../../../shared/records/looseValues.ts';
import { buildClaimRequirementFence, CLAIM_SCOPE_INVALID } from './boardAssetReferenceClaimFence.ts';

export function referenceClaimsForBoard(
  value: unknown,
  boardId: ProjectId,
  allowedBoardIds: readonly string[] = [boardId],
): readonly object[] {
  if (value === null || value === undefined) return [];
  if (!isClaimSet(value) || !allowedBoardIds.includes(value.boardId)) throw codedError(CLAIM_SCOPE_INVALID);
  return value.boardId === boardId ? value.claims : [];
}

/** Writes the digest of the claims into the row. Without claims, the row is unchanged. */
export function stampAssetReferenceClaimRequirement<Row extends { last_mutation_id: unknown }>(
  row: Row,
  value: unknown,
  boardId: ProjectId,
  allowedBoardIds?: readonly string[],
): Row {
  const claims = referenceClaimsForBoard(value, boardId, allowedBoardIds);
  return claims.length === 0 ? row : { ...row, last_mutation_id: buildClaimRequirementFence(claims) };
}

function isClaimSet(value: unknown): value is ReferenceClaimSet {
  if (!isRecord(value) || Object.keys(value).sort().join() !== 'boardId,claims') return false;
  return Array.isArray(value.claims) && value.claims.length > 0;
}
