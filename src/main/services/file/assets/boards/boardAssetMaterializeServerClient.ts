/**
 * Sends one batch of pasted assets to the server. If an error is uncertain, the server may have carried out the
 * request.
 */
import { z } from 'zod';
import { DOCUMENT_OPERATION_KEY_PATTERN } from '../../../../../shared/assets/assetReadPhysicalKey.ts';
import { codedError } from '../../../../../shared/errors/codedError.ts';
import { uncertainFailure } from '../../../../../shared/errors/uncertainFailure.ts';
import { readExact } from '../../../../../shared/records/exactRecord.ts';
import { sha256Hex, uuid, wholeNumber } from '../../../../../shared/records/shapes.ts';
import type { AccountScope } from '../../../../supabase/auth/authSessionProvider.ts';
import { requestJson as defaultTransport, type RequestJson } from '../../../ai/server/paidAiServerClient.ts';
import { accountScope, uploadCapability } from '../upload/assetUploadShapes.ts';

export const BOARD_ASSET_MATERIALIZE_ROUTE = '/api/assets/board-materialize';
/** The maximum number of assets, and also of documents. */
export const MAX_BATCH_ITEMS = 50;

export type BoardDocumentDescriptor = Readonly<z.output<typeof documentDescriptor>>;
export type BoardMaterializeBatch = Omit<z.input<typeof batchInput>, 'expectedAccountScope'> & {
  expectedAccountScope: AccountScope;
};
export type MaterializedBoardAsset = Readonly<z.output<typeof materializedAsset>>;
export type BoardDocumentAdmission = Readonly<z.output<typeof documentAdmission>>;

export interface MaterializedBatch {
  readonly assets: readonly MaterializedBoardAsset[];
  readonly documentAdmissions: readonly BoardDocumentAdmission[];
  /** True if the server used its fallback instead. */
  readonly fallback: boolean;
}

export type BoardAssetMaterializeServerClient = ReturnType<typeof createBoardAssetMaterializeServerClient>;

/**
 * Names one document by its asset and its own operation key. Strict, so a descriptor with an extra
 * field is refused.
 */
export const documentDescriptor = z.strictObject({
  assetId: sha256Hex,
  operationKey: z.string().regex(DOCUMENT_OPERATION_KEY_PATTERN),
});

/**
 * An id with spaces at either end is refused, not trimmed, because the answer must later repeat
 * exactly the id that was sent.
 */
const boardId = z
  .string()
  .min(1)
  .refine((id) => id === id.trim());
const batchInput = z
  .object({
    operationId: uuid,
    sourceBoardId: boardId,
    targetBoardId: boardId,
    assetIds: z.array(sha256Hex).min(1).max(MAX_BATCH_ITEMS).refine(areDistinct),
    documentDescriptors: z.array(documentDescriptor).min(1).max(MAX_BATCH_ITEMS).optional(),
    sourceOrigin: z.enum(['local', 'shared']).optional(),
    releaseCapability: uploadCapability,
    expectedAccountScope: accountScope,
  })
  .refine(({ assetIds, documentDescriptors = [], sourceOrigin }) => {
    // A descriptor may only refer to an asset in this batch. Otherwise `admissionsOf` would have
    // no object id to compare with and could never confirm the document.
    const areNamed = documentDescriptors.every(({ assetId }) => assetIds.includes(assetId));
    // Two documents may share an asset, but not an operation key: the same asset with keys k1 and
    // k2 passes, k1 twice fails.
    const areOnce = areDistinct(documentDescriptors.map(({ operationKey }) => operationKey));
    // The origin is required as soon as there is a descriptor. A length of 0 here means that the
    // list was omitted, since a given list needs at least one entry.
    return areNamed && areOnce && (documentDescriptors.length === 0 || sourceOrigin !== undefined);
  });

const materializedAsset = z.object({
  assetId: sha256Hex,
  assetObjectId: uuid,
  createdRemoteAsset: z.boolean(),
  mimeType: z.string().min(1),
  fileExt: z.string().min(1),
  sizeBytes: wholeNumber(1),
});
/**
 * An admission in any state but `finalized` fails this schema, and with it the whole answer's list
 * of admissions.
 */
const documentAdmission = z.object({
  assetId: sha256Hex,
  assetObjectId: uuid,
  operationKey: z.string(),
  state: z.literal('finalized'),
});

export function createBoardAssetMaterializeServerClient({
  requestJson = defaultTransport,
}: {
  requestJson?: RequestJson;
} = {}) {
  if (typeof requestJson !== 'function') {
    throw codedError('board_asset_materialize_server_client_transport_invalid');
  }
  return Object.freeze({
    async materialize(input: BoardMaterializeBatch): Promise<MaterializedBatch> {
      // The account scope is split off because it goes to the transport as an option of its own,
      // while the lease's release capability stays in the body.
      const { expectedAccountScope, ...body } = readExact(batchInput, input, () =>
        codedError('board_asset_materialize_server_client_input_invalid'),
      );
      const answer = await requestJson(BOARD_ASSET_MATERIALIZE_ROUTE, { method: 'POST', body, expectedAccountScope });
      // By now the server has answered, so a malformed answer doesn't prove that nothing was done.
      // Therefore the failure is an uncertain one, unlike the plain error for invalid input above.
      const { assets, fallback } = readExact(answerTo(body), answer, () =>
        uncertainFailure('board_asset_materialize_response_uncertain'),
      );
      // Only the value `true` counts as fallback; a missing field or a 1 becomes false. The
      // admissions are checked last, so a batch with unconfirmed documents throws even if its
      // assets are valid.
      return Object.freeze({
        assets,
        fallback: fallback === true,
        documentAdmissions: admissionsOf(answer, body, assets),
      });
    },
  });
}

type Body = Omit<z.output<typeof batchInput>, 'expectedAccountScope'>;

/** Validates that the answer contains everything that was requested, in the same order. */
function answerTo({ operationId, sourceBoardId, targetBoardId, assetIds }: Body) {
  // The schema is built for each request, with its ids as literals, so an answer to another
  // operation or board doesn't pass. For the asset ids [a, b], the answers [b, a] and [a] are both
  // refused.
  return z.object({
    success: z.literal(true),
    operationId: z.literal(operationId),
    sourceBoardId: z.literal(sourceBoardId),
    targetBoardId: z.literal(targetBoardId),
    assets: z.array(materializedAsset).refine((assets) =>
      sameList(
        assets.map(({ assetId }) => assetId),
        assetIds,
      ),
    ),
    fallback: z.unknown().optional(),
  });
}

/**
 * Reads the raw answer a second time, because the schema of `answerTo` doesn't declare the
 * admissions.
 */
function admissionsOf(
  answer: unknown,
  { documentDescriptors }: Body,
  assets: readonly MaterializedBoardAsset[],
): readonly BoardDocumentAdmission[] {
  // Without descriptors, nothing was asked for, so the field isn't even looked at.
  if (!documentDescriptors) return [];
  const refuse = () => codedError('board_asset_materialize_document_admission_unconfirmed');
  const schema = z.object({ documentAdmissions: z.array(documentAdmission) });
  const { documentAdmissions } = readExact(schema, answer, refuse);
  // Asset ids are distinct in the input and the answer repeats them exactly, so no entry
  // overwrites another.
  const objectIds = new Map(assets.map(({ assetId, assetObjectId }) => [assetId, assetObjectId]));
  const wanted = documentDescriptors.map(({ assetId, operationKey }) => [
    assetId,
    operationKey,
    objectIds.get(assetId),
  ]);
  const given = documentAdmissions.map((admission) => [
    admission.assetId,
    admission.operationKey,
    admission.assetObjectId,
  ]);
  // Each row has three values, so comparing the flattened lists equals comparing row by row: two
  // documents give six values, which must agree in order. This ties every admission to the object
  // id reported for its asset.
  if (!sameList(given.flat(), wanted.flat())) throw refuse();
  return documentAdmissions;
}

/**
 * Compares as a `Set` does, so objects would count as distinct unless they are identical. ['a',
 * 'b', 'a'] gives a set of 2 for 3 values, hence false; an empty list is distinct.
 */
export function areDistinct(values: readonly unknown[]): boolean {
  return new Set(values).size === values.length;
}

/**
 * The length must be compared too, because `every` alone would accept [a] against [a, b].
 */
function sameList(one: readonly unknown[], other: readonly unknown[]): boolean {
  return one.length === other.length && one.every((value, index) => value === other[index]);
}
