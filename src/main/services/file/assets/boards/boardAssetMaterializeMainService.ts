/**
 * Copies pasted assets to the account on the server, so that the target board can show them. The bytes are not
 * transferred to this computer. This module doesn't roll back: the window can repeat the call with the same operation id.
 */

import { z } from 'zod';
import { codedError, codeOf } from '../../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../../shared/ids.ts';
import { readExact } from '../../../../../shared/records/exactRecord.ts';
import { sha256Hex, uuid } from '../../../../../shared/records/shapes.ts';
import { namesTeamBoard } from '../../../../../shared/teams/teamValues.ts';
import type { AccountScope } from '../../../../supabase/auth/authSessionProvider.ts';
import { ensureAssetRemote, isAwaitingUpload } from '../save/assetMirror.ts';
import { createRequiredAssetWriteAccountGuard } from '../save/assetWriteAccountGuard.ts';
import {
  areDistinct,
  type BoardDocumentAdmission,
  type BoardDocumentDescriptor,
  documentDescriptor,
  MAX_BATCH_ITEMS,
  type MaterializedBoardAsset,
} from './boardAssetMaterializeServerClient.ts';
import {
  createBoardAssetMaterializeServerExecution,
  type MaterializeSession,
} from './boardAssetMaterializeServerExecution.ts';

export interface BoardAssetMaterializeInput {
  operationId: string;
  sourceBoardId: ProjectId;
  targetBoardId: ProjectId;
  sourceAssetIds: readonly string[];
  documentDescriptors?: readonly BoardDocumentDescriptor[] | null;
  /**
   * Required if there are document descriptors. Without them, it is neither checked nor sent.
   */
  sourceOrigin?: 'local' | 'shared';
  expectedUserId: string;
  expectedAccountScope: AccountScope;
}

export interface BoardAssetMaterializeResult {
  readonly success: true;
  readonly operationId: string;
  readonly sourceBoardId: ProjectId;
  readonly targetBoardId: ProjectId;
  /** In the requested order. */
  readonly assets: readonly MaterializedBoardAsset[];
  /**
   * Present only if the request had document descriptors, and in their order.
   */
  readonly documentAdmissions?: readonly BoardDocumentAdmission[];
  readonly fallback: false;
}

/**
 * The content of one server request. Each list holds at most MAX_BATCH_ITEMS entries.
 */
interface Batch {
  assetIds: string[];
  documentDescriptors: BoardDocumentDescriptor[];
}

/**
 * Trimming comes before the length check, so a string of only spaces is refused.
 */
const trimmed = z.string().trim().min(1);
const request = z
  .object({
    operationId: trimmed.pipe(uuid),
    sourceBoardId: trimmed,
    targetBoardId: trimmed,
    sourceAssetIds: z.array(trimmed.pipe(sha256Hex)).min(1).refine(areDistinct),
    documentDescriptors: z.array(documentDescriptor).min(1).nullish(),
    sourceOrigin: z.unknown().optional(),
  })
  .refine(({ sourceAssetIds, documentDescriptors, sourceOrigin }) => {
    if (!documentDescriptors) return true;
    // Batches are built by walking through the asset ids, so a document of an asset that isn't
    // listed would be left out without an error. Operation keys must be distinct because the
    // admissions are collected by key, and a second one would replace the first.
    const known = new Set(sourceAssetIds);
    const areNamed = documentDescriptors.every(({ assetId }) => known.has(assetId));
    const areOnce = areDistinct(documentDescriptors.map(({ operationKey }) => operationKey));
    return areNamed && areOnce && (sourceOrigin === 'local' || sourceOrigin === 'shared');
  });

const { withLeaseSession } = createBoardAssetMaterializeServerExecution();

/**
 * Copies the assets and, if the server lacks a source, uploads the waiting images and tries once
 * more. The last two parameters let a caller replace the server session and the uploads.
 */
export async function materializeSharedAssetsToBoard(
  input: BoardAssetMaterializeInput,
  withSession: typeof withLeaseSession = withLeaseSession,
  uploads = { isAwaitingUpload, ensureAssetRemote },
): Promise<BoardAssetMaterializeResult> {
  // Each call opens a new session and starts again at the first batch, with the same operation id.
  const copy = () => withSession((session) => materialize(input, session));
  try {
    return await copy();
  } catch (error) {
    // Other errors are passed on at once. The original error is also thrown if nothing could be
    // uploaded, since a second attempt would meet the same state.
    if (codeOf(error) !== 'board_asset_source_missing' || !(await uploadMissing(input, uploads))) throw error;
    // This call is outside the try block, so an error of the second attempt goes to the caller and
    // there is no third.
    return copy();
  }
}

/**
 * Uploads images that were copied right after they were added to their board. Otherwise, the user would read that they
 * were deleted. Returns false if there are none.
 */
async function uploadMissing(
  input: BoardAssetMaterializeInput,
  uploads: { isAwaitingUpload: typeof isAwaitingUpload; ensureAssetRemote: typeof ensureAssetRemote },
): Promise<boolean> {
  const { sourceBoardId, targetBoardId, documentDescriptors, expectedUserId, expectedAccountScope } = input;
  // Private boards read all images of the account, so they need no copies and don't have to wait.
  if (!documentDescriptors && ![sourceBoardId, targetBoardId].some(namesTeamBoard)) return false;
  let isUploaded = false;
  for (const assetId of input.sourceAssetIds) {
    if (!(await uploads.isAwaitingUpload(assetId))) continue;
    const { ok } = await uploads.ensureAssetRemote({ assetId, expectedUserId, expectedAccountScope });
    // One successful upload is enough for a second attempt. An asset that is still missing then
    // makes that attempt fail.
    isUploaded ||= ok;
  }
  return isUploaded;
}

async function materialize(
  input: BoardAssetMaterializeInput,
  session: MaterializeSession,
): Promise<BoardAssetMaterializeResult> {
  // The source origin is taken out of the common fields, so it reaches the server only together
  // with documents and doesn't appear in the result.
  const {
    sourceAssetIds,
    documentDescriptors,
    sourceOrigin: _,
    ...paste
  } = readExact(request, input, () => codedError('board_asset_materialize_input_invalid'));
  const { expectedUserId, expectedAccountScope, sourceOrigin } = input;
  const guard = createRequiredAssetWriteAccountGuard({ expectedUserId, expectedAccountScope });
  const assets = new Map<string, MaterializedBoardAsset>();
  const admissions = new Map<string, BoardDocumentAdmission>();
  for (const batch of materializationBatches(sourceAssetIds, documentDescriptors ?? [])) {
    // Checked before each batch, so no further batch is sent after an account change. The check
    // after the answer keeps results of the earlier account from being returned.
    guard.assertCurrent();
    // Without documents this is false, and spreading false adds no fields to the request.
    const documents = batch.documentDescriptors.length > 0 && {
      documentDescriptors: batch.documentDescriptors,
      sourceOrigin,
    };
    const answer = await session.materialize({
      ...paste,
      assetIds: batch.assetIds,
      expectedUserId: guard.expectedUserId ?? '',
      expectedAccountScope,
      ...documents,
    });
    guard.assertCurrent();
    for (const asset of answer.assets) {
      // An asset with many documents comes back in several answers. They must all name the same
      // object, or the result would depend on which batch came last.
      const earlier = assets.get(asset.assetId);
      const isAnother = earlier && earlier.assetObjectId !== asset.assetObjectId;
      if (answer.fallback || isAnother) throw codedError('board_asset_materialize_response_invalid');
      assets.set(asset.assetId, asset);
    }
    for (const admission of answer.documentAdmissions) admissions.set(admission.operationKey, admission);
  }
  // The maps are read in the order of the request, not in the order of the answers. An id without
  // an entry is left out, because flatMap removes the empty array.
  return Object.freeze({
    success: true,
    ...paste,
    fallback: false,
    assets: Object.freeze(sourceAssetIds.flatMap((assetId) => assets.get(assetId) ?? [])),
    ...(documentDescriptors && {
      documentAdmissions: Object.freeze(
        documentDescriptors.flatMap(({ operationKey }) => admissions.get(operationKey) ?? []),
      ),
    }),
  });
}

/** An asset with many documents is included in every batch that contains one of them. */
export function materializationBatches(
  assetIds: readonly string[],
  descriptors: readonly BoardDocumentDescriptor[],
): Batch[] {
  // Grouping keeps the order of the documents within an asset. Across assets, the order of the
  // asset ids decides.
  const documentsOf = Map.groupBy(descriptors, ({ assetId }) => assetId);
  const batches: Batch[] = [];
  let batch: Batch | null = null;
  for (const assetId of assetIds) {
    // The single null gives an asset without documents one pass through the loop, so that it is
    // still added to a batch.
    for (const document of documentsOf.get(assetId) ?? [null]) {
      const isNamed = batch?.assetIds.includes(assetId) === true;
      // The asset limit matters only if this asset would be a new entry, and the document limit
      // only if there is a document to add. With a limit of 50, one asset with 120 documents gives
      // batches of 50, 50 and 20 documents, each naming the asset. With 51 assets of one document
      // each, the last asset starts a second batch.
      const isFull =
        (!isNamed && batch?.assetIds.length === MAX_BATCH_ITEMS) ||
        (document !== null && batch?.documentDescriptors.length === MAX_BATCH_ITEMS);
      if (!batch || isFull) {
        batch = { assetIds: [], documentDescriptors: [] };
        batches.push(batch);
      }
      if (!batch.assetIds.includes(assetId)) batch.assetIds.push(assetId);
      if (document) batch.documentDescriptors.push(document);
    }
  }
  return batches;
}
