/** Asks whether a board node is the only place that uses an asset, so that the asset may be replaced. */
import { z } from 'zod';
import { codedError } from '../../../../../shared/errors/codedError.ts';
import { readExact } from '../../../../../shared/records/exactRecord.ts';
import { plainText, sha256Hex, uuid, wholeNumber } from '../../../../../shared/records/shapes.ts';
import { authSessionProvider as provider, userIdOf } from '../../../../supabase/auth/authSessionProvider.ts';
import { type AccountRequestOptions, createAccountRequest } from '../../../ai/server/accountRequest.ts';

export interface AssetReferenceUsage {
  /**
   * Mirrors the server's `found` flag. A false value means that the object is unknown to the
   * server, not that the request failed, because failures throw.
   */
  readonly ok: boolean;
  readonly reason: 'asset_object_not_found' | null;
  readonly canReplaceCurrent: boolean;
  /** How many references the given node has. */
  readonly currentReferenceCount: number;
  readonly activeReferenceCountExcludingCurrent: number;
}

/**
 * These answers are given without asking the server. `canReplaceCurrent` is false in each of them,
 * so missing information never permits a replacement.
 */
export type SkippedReferenceUsage = {
  ok: false;
  reason: 'missing_asset_id' | 'missing_user' | 'missing_reference_usage_context';
  canReplaceCurrent: false;
};

export const ASSET_REFERENCE_USAGE_ROUTE = '/api/assets/reference-usage';
/**
 * The limit counts UTF-8 bytes, not characters: 256 ASCII letters fit, but only 128 letters of two
 * bytes each.
 */
const MAX_CONTEXT_ID_BYTES = 256;

const contextId = plainText.refine((id) => Buffer.byteLength(id) <= MAX_CONTEXT_ID_BYTES);
const question = z.object({ userId: uuid, assetId: sha256Hex, boardId: contextId, nodeId: contextId });
/**
 * An answer with unknown or missing fields is rejected, and so is one that contradicts itself.
 * Permission to replace needs a found object, at least one reference from the node and none from
 * elsewhere. For example, `canReplaceCurrent: true` with `otherReferenceCount: 1` is treated as
 * invalid instead of being believed.
 */
const answer = z
  .strictObject({
    success: z.literal(true),
    found: z.boolean(),
    canReplaceCurrent: z.boolean(),
    currentReferenceCount: wholeNumber(),
    otherReferenceCount: wholeNumber(),
  })
  .refine(
    (usage) =>
      !usage.canReplaceCurrent || (usage.found && usage.currentReferenceCount >= 1 && usage.otherReferenceCount === 0),
  );

export function createAssetReferenceUsageServerClient(options: AccountRequestOptions = {}) {
  const ask = createAccountRequest(options);
  return Object.freeze({
    async getUsage(input: z.input<typeof question>): Promise<AssetReferenceUsage> {
      // The user id goes to the account request as its own argument, and only the other three ids
      // form the body.
      const { userId, ...body } = readExact(question, input, () =>
        codedError('asset_reference_usage_client_input_invalid'),
      );
      const usage = readExact(answer, await ask(userId, ASSET_REFERENCE_USAGE_ROUTE, body), () =>
        codedError('asset_reference_usage_response_invalid'),
      );
      return Object.freeze({
        ok: usage.found,
        reason: usage.found ? null : 'asset_object_not_found',
        canReplaceCurrent: usage.canReplaceCurrent,
        currentReferenceCount: usage.currentReferenceCount,
        activeReferenceCountExcludingCurrent: usage.otherReferenceCount,
      });
    },
  });
}

export const { getUsage } = createAssetReferenceUsageServerClient();

/**
 * The checks run in a fixed order, so if several values are missing, only the first reason is
 * reported: the asset, then the user, then the board or node.
 */
export async function getAssetReferenceUsage(
  place: Partial<Record<'assetId' | 'boardId' | 'nodeId', string | null>>,
): Promise<AssetReferenceUsage | SkippedReferenceUsage> {
  // An id of only spaces becomes an empty string here and then counts as missing.
  const [assetId, boardId, nodeId] = [place.assetId, place.boardId, place.nodeId].map((id) => id?.trim());
  const userId = userIdOf(provider.getCurrentSession());
  if (!assetId) return { ok: false, reason: 'missing_asset_id', canReplaceCurrent: false };
  if (!userId) return { ok: false, reason: 'missing_user', canReplaceCurrent: false };
  if (!boardId || !nodeId) return { ok: false, reason: 'missing_reference_usage_context', canReplaceCurrent: false };
  return getUsage({ userId, assetId, boardId, nodeId });
}
