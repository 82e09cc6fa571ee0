/** Digests that identify an exact set of claims. The server computes them too, so every hashed byte is fixed. */

import { createHash } from 'node:crypto';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { recordOf } from '../../../shared/records/looseValues.ts';

/** One stored object that a board shows, and its place there. */
export interface BoardAssetReferenceClaim {
  assetId: string;
  assetObjectId: string;
  nodeId: string;
  /** Keys and array indexes inside the node, joined by dots. */
  path: string;
}

export const CLAIM_SCOPE_INVALID = 'board_asset_reference_claim_scope_invalid';
export const CLAIM_REQUIREMENT_PREFIX = 'board-asset-claims-v1:';
export const RECEIPT_PREFIX = 'board-asset-receipt-v1:';

/**
 * A fixed locale: other languages sort differently (Danish sorts "aa" after "z"), so digests would differ between
 * computers.
 */
const collator = new Intl.Collator('en');

/** Returns the digest for a new board's row that names the claims of its first revision. */
export function buildClaimRequirementFence(claims: readonly unknown[]): string {
  return CLAIM_REQUIREMENT_PREFIX + sha256Of(canonicalClaims(claims));
}

export function buildReceiptFence(receipt: {
  userId: string;
  boardId: ProjectId;
  revision: number;
  expectedUpdatedAt: string;
  claims: readonly unknown[];
}): string {
  const { userId, boardId, revision, expectedUpdatedAt, claims } = receipt;
  return RECEIPT_PREFIX + sha256Of([userId, boardId, revision, expectedUpdatedAt, canonicalClaims(claims)]);
}

/**
 * Returns the claims with their four fields in a fixed order, sorted, so that the digest does not depend on the sender.
 */
export function canonicalClaims(claims: readonly unknown[]): BoardAssetReferenceClaim[] {
  return claims
    .map((claim) => {
      if (claim === null || claim === undefined) throw codedError(CLAIM_SCOPE_INVALID);
      const { assetId, assetObjectId, nodeId, path } = recordOf(claim);
      return { assetId, assetObjectId, nodeId, path } as BoardAssetReferenceClaim;
    })
    .sort((first, second) => collator.compare(sortKeyOf(first), sortKeyOf(second)));
}

function sortKeyOf({ assetObjectId, assetId, nodeId, path }: BoardAssetReferenceClaim): string {
  return [assetObjectId, assetId, nodeId, path].join('\u0000');
}

function sha256Of(value: unknown): string {
  return createHash('sha256').update(JSON.stringify(value)).digest('hex');
}
