/** Tells the server which stored objects a board revision uses, so that the server can delete unused ones. */

import { createHash } from 'node:crypto';
import { z } from 'zod';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { readExact, readReceipt } from '../../../shared/records/exactRecord.ts';
import { plainText, uuid, wholeNumber } from '../../../shared/records/shapes.ts';
import { type AccountRequestOptions, createAccountRequest } from '../ai/server/accountRequest.ts';
import { type BoardAssetReferenceClaim, canonicalClaims } from './boardAssetReferenceClaimFence.ts';

export const BOARD_ASSET_REFERENCE_WRITER_V2_ROUTE = '/api/assets/board-reference-writer-v2';
export const MAX_REFERENCE_CLAIMS = 256;
/** The server's column has 32 bits. */
export const MAX_REVISION = 2 ** 31 - 1;
const MAX_CLAIM_TEXT_BYTES = 512;
const MAX_BOARD_ID_BYTES = 256;
const MAX_TIMESTAMP_BYTES = 64;

export interface BoardReferenceSyncMarker {
  userId: string;
  boardId: ProjectId;
  revision: number;
  /** The text from the server. Parsing and formatting the time would lose its microseconds. */
  expectedUpdatedAt: string;
  referenceClaims?: readonly object[];
  /** The default is the timeout of the HTTP client. */
  timeoutMs?: number;
}

export interface BoardReferenceSyncMarkerResult {
  readonly ok: true;
  /** True if the server had already recorded exactly this marker. */
  readonly replayed: boolean;
  readonly referenceCount: number;
  readonly row: { readonly id: string; readonly revision: number; readonly references_synced_revision: number };
}

export interface BoardReferenceSyncMarkerClient {
  /** Sends one request. The same input always has the same idempotency key, so it can be sent again after any error. */
  markBoardReferencesSynced(marker: BoardReferenceSyncMarker): Promise<BoardReferenceSyncMarkerResult>;
}

const claimText = text(MAX_CLAIM_TEXT_BYTES);
const claims = z
  .array(z.strictObject({ assetId: claimText, assetObjectId: uuid, nodeId: claimText, path: claimText }))
  .max(MAX_REFERENCE_CLAIMS)
  .refine(areDistinct)
  .refine(nameOneAssetPerObject);
const markerShape = z.strictObject({
  userId: uuid,
  boardId: text(MAX_BOARD_ID_BYTES),
  revision: wholeNumber(0, MAX_REVISION),
  expectedUpdatedAt: text(MAX_TIMESTAMP_BYTES).refine((time) => !Number.isNaN(Date.parse(time))),
  referenceClaims: claims.default([]),
  timeoutMs: wholeNumber(1).optional(),
});
const receiptShape = z.strictObject({
  success: z.literal(true),
  boardId: z.string(),
  revision: z.number(),
  referenceCount: wholeNumber(),
  replayed: z.boolean(),
});

export function createBoardReferenceSyncMarkerServerClient(
  options?: AccountRequestOptions,
): BoardReferenceSyncMarkerClient {
  const request = createAccountRequest(options);
  return Object.freeze({
    async markBoardReferencesSynced(marker: BoardReferenceSyncMarker) {
      const { userId, timeoutMs, ...checked } = readExact(markerShape, marker, () =>
        codedError('board_reference_sync_client_input_invalid'),
      );
      const { boardId, revision, expectedUpdatedAt } = checked;
      const referenceClaims = canonicalClaims(checked.referenceClaims);
      const body = {
        boardId,
        revision,
        expectedUpdatedAt,
        referenceClaims,
        idempotencyKey: idempotencyKeyOf([userId, boardId, revision, expectedUpdatedAt], referenceClaims),
      };
      const answer = await request(userId, BOARD_ASSET_REFERENCE_WRITER_V2_ROUTE, body, { timeoutMs });
      const { replayed, referenceCount } = readReceipt(receiptShape, answer, { boardId, revision }, () =>
        codedError('board_reference_sync_response_invalid'),
      );
      const row = Object.freeze({ id: boardId, revision, references_synced_revision: revision });
      return Object.freeze({ ok: true as const, replayed, referenceCount, row });
    },
  });
}

export const boardReferenceSyncMarkerServerClient = createBoardReferenceSyncMarkerServerClient();

function idempotencyKeyOf(
  identity: readonly (string | number)[],
  referenceClaims: readonly BoardAssetReferenceClaim[],
): string {
  const parts = ['board-reference-writer-v2', ...identity, JSON.stringify(referenceClaims)];
  return createHash('sha256').update(parts.join('\u0000')).digest('hex');
}

/** Limits the text to the size of the server's column. */
function text(maxBytes: number) {
  return plainText.refine((value) => Buffer.byteLength(value) <= maxBytes);
}

function areDistinct(list: readonly BoardAssetReferenceClaim[]): boolean {
  const keys = list.map(({ assetId, assetObjectId, nodeId, path }) =>
    JSON.stringify([assetId, assetObjectId, nodeId, path]),
  );
  return new Set(keys).size === list.length;
}

function nameOneAssetPerObject(list: readonly BoardAssetReferenceClaim[]): boolean {
  const assets = new Map(list.map(({ assetObjectId, assetId }) => [assetObjectId, assetId]));
  return list.every(({ assetObjectId, assetId }) => assets.get(assetObjectId) === assetId);
}
