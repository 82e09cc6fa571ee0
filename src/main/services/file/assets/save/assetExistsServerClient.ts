/*
 * Asks the server whether an account's storage holds an asset. The input is checked before the
 * request and the answer after it, and each check has its own error code.
 */
import { z } from 'zod';
import { codedError } from '../../../../../shared/errors/codedError.ts';
import { readExact } from '../../../../../shared/records/exactRecord.ts';
import { sha256Hex, uuid } from '../../../../../shared/records/shapes.ts';
import { type AccountRequestOptions, createAccountRequest } from '../../../ai/server/accountRequest.ts';

export const ASSET_EXISTS_ROUTE = '/api/assets/exists';

const question = z.object({ userId: uuid, assetId: sha256Hex });
/**
 * Strict on purpose: an unknown field or `success: false` raises an error and is not mistaken for
 * a missing asset.
 */
const answer = z.strictObject({ success: z.literal(true), exists: z.boolean() });

export function createAssetExistsServerClient(options: AccountRequestOptions = {}) {
  const ask = createAccountRequest(options);
  return Object.freeze({
    /** Returns whether the asset is in the account's storage. */
    async existsUserAsset(input: z.input<typeof question>): Promise<{ readonly ok: true; readonly exists: boolean }> {
      const { userId, assetId } = readExact(question, input, () => codedError('asset_exists_client_input_invalid'));
      // The user id selects the account for the request, and the body carries just the asset id.
      const { exists } = readExact(answer, await ask(userId, ASSET_EXISTS_ROUTE, { assetId }), () =>
        codedError('asset_exists_response_invalid'),
      );
      return Object.freeze({ ok: true, exists });
    },
  });
}

export const { existsUserAsset } = createAssetExistsServerClient();
