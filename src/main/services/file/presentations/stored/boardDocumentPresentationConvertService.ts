/** The channel for boards that show a stored presentation page by page. */

import { z } from 'zod';
import { MAX_BOARD_DOCUMENT_REVISION } from '../../../../../shared/board/assets/boardDocuments.ts';
import type { FileCalls } from '../../../../../shared/channels/file.ts';
import { codedError } from '../../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../../shared/ids.ts';
import { MAX_BOARD_DOCUMENT_BYTES } from '../../../../../shared/limits.ts';
import { readExact } from '../../../../../shared/records/exactRecord.ts';
import { anyValue, sha256Hex, wholeNumber } from '../../../../../shared/records/shapes.ts';
import {
  type AccountScope,
  type AuthSessionProvider,
  authSessionProvider,
} from '../../../../supabase/auth/authSessionProvider.ts';
import { sha256Of } from '../../../../utils/contentHash.ts';
import { requestJson as defaultTransport, type RequestJson } from '../../../ai/server/paidAiServerClient.ts';
import { resolveAssetForRead } from '../../assets/read/assetHealthRepairService.ts';
import { operationKey, plainName } from '../../documents/boardDocumentUploadServerClient.ts';
import type { ConvertedPresentations } from '../convertedPresentations.ts';
import { removeLeftovers } from '../jobFolders.ts';
import {
  createBoardDocumentPowerPointPipelineFactory,
  defaultConversionRoot,
  defaultStagingRoot,
  type PresentationPipeline,
} from './powerPointPipelineFactory.ts';
import type { PresentationSource } from './presentationSourceStager.ts';

type Conversion = FileCalls['board-document:convert-presentation'];

export interface PresentationConvertServiceOptions {
  /**
   * Keeps finished conversions by the hash of the source bytes, so a presentation that was
   * converted before needs no second run.
   */
  converted: ConvertedPresentations;
  createPipeline?: () => Promise<PresentationPipeline>;
  resolveAsset?: typeof resolveAssetForRead;
  accountProvider?: Pick<AuthSessionProvider, 'captureAccountScope' | 'isAccountScopeCurrent'>;
  requestJson?: RequestJson;
}

/**
 * The largest number of pages in one request. The range includes both ends, so pages 1 to 50 pass
 * with a difference of 49, and pages 1 to 51 are refused.
 */
const MAX_PAGES = 50;
const PROOF_ROUTE = '/api/board-file-library/proof';

const pageNumber = wholeNumber(1);
/**
 * The page range is only checked here. The conversion gets the whole file, and its result doesn't
 * depend on `fromPage` or `toPage`.
 */
const presentationRequest = z
  .strictObject({
    explicit: z.literal(true),
    fromPage: pageNumber,
    kind: z.enum(['ppt', 'pptx']),
    operationKey,
    revision: wholeNumber(0, MAX_BOARD_DOCUMENT_REVISION),
    sourceAssetId: sha256Hex,
    sourceBoardId: plainName,
    sourceFileNodeId: plainName,
    state: z.literal('ready_to_commit'),
    toPage: pageNumber,
  })
  .refine(({ fromPage, toPage }) => toPage >= fromPage && toPage - fromPage < MAX_PAGES);
/**
 * The inner request is left unchecked at this step, so that a malformed envelope and a malformed
 * request get different error codes.
 */
const conversion = z.strictObject({ request: anyValue, sharedBoardId: plainName.nullable() });
const proof = z.strictObject({ assetId: sha256Hex, checksumSha256: sha256Hex });

export function createBoardDocumentPresentationConvertService({
  converted,
  createPipeline = createBoardDocumentPowerPointPipelineFactory,
  resolveAsset = resolveAssetForRead,
  accountProvider = authSessionProvider,
  requestJson = defaultTransport,
}: PresentationConvertServiceOptions) {
  // Both cleanups start once per service and aren't awaited, so creating the service stays
  // synchronous.
  void removeLeftovers(defaultConversionRoot());
  void removeLeftovers(defaultStagingRoot());

  // Used after the waits for the asset, the proof and the conversion. The user can change accounts
  // during each of them, and the result must not reach the new account.
  function requireCurrent(scope: AccountScope): void {
    if (!accountProvider.isAccountScopeCurrent(scope)) {
      throw codedError('board_document_presentation_account_changed');
    }
  }

  async function readSource(
    { kind, sourceAssetId, sourceBoardId }: z.output<typeof presentationRequest>,
    sharedBoardId: string | null,
    scope: AccountScope,
  ): Promise<PresentationSource> {
    const label = 'board_document_presentation';
    const read = await resolveAsset({
      assetId: sourceAssetId,
      repairSource: label,
      r2Context: label,
      ...(sharedBoardId && { sharedBoardId }),
    });
    // This comes before the check of `read.ok`, so a read that fails during an account change is
    // reported as the account change.
    requireCurrent(scope);
    if (!read.ok) throw codedError('board_document_presentation_source_unreadable');
    const { buffer: bytes } = read;
    if (!bytes.length || bytes.length > MAX_BOARD_DOCUMENT_BYTES) {
      throw codedError('board_document_presentation_source_invalid');
    }
    const checksumSha256 = await sha256Of(bytes);
    // If the id is the hash of the bytes, they prove themselves and no server request is needed.
    if (checksumSha256 !== sourceAssetId) {
      await requireProof({ assetId: sourceAssetId, boardId: sourceBoardId, checksumSha256 }, scope);
    }
    return { kind, bytes, checksumSha256 };
  }

  /** For some stored files, the id is not the hash of their bytes. This asks the server for the right hash. */
  async function requireProof(
    { assetId, boardId, checksumSha256 }: { assetId: string; boardId: ProjectId; checksumSha256: string },
    scope: AccountScope,
  ): Promise<void> {
    const body = { boardId, assetId };
    // A failed request becomes null, which the `proof` shape refuses. Being offline therefore ends
    // in the same mismatch error as a wrong answer, unless the account has changed, which is
    // reported first.
    const answer = await requestJson(PROOF_ROUTE, { method: 'POST', body, expectedAccountScope: scope }).catch(
      () => null,
    );
    requireCurrent(scope);
    const mismatch = () => codedError('board_document_presentation_source_mismatch');
    const proven = readExact(proof, answer, mismatch);
    // The id shows that the answer is about this asset, and the checksum shows that the bytes just
    // read are the right ones. Either one alone would not be enough.
    if (proven.assetId !== assetId || proven.checksumSha256 !== checksumSha256) throw mismatch();
  }

  return async function convertBoardDocumentPresentation(payload: unknown): Promise<Conversion['answer']> {
    const { request: asked, sharedBoardId } = readExact(conversion, payload, () =>
      codedError('board_document_presentation_convert_input_invalid'),
    );
    const request = readExact(presentationRequest, asked, () =>
      codedError('board_document_presentation_request_invalid'),
    );
    // Captured before the first wait, so that every later check compares with the account that
    // made the request.
    const scope = accountProvider.captureAccountScope();
    if (!scope.userId) throw codedError('board_document_presentation_account_invalid');
    // Created before the source is read, so a computer without PowerPoint fails before the asset
    // is loaded. This also applies if a finished conversion is already stored.
    const convert = await createPipeline();
    const source = await readSource(request, sharedBoardId, scope);
    // The key is the checksum and not the asset id, so equal bytes under two ids share one result.
    // The callback runs the pipeline only when `resolve` asks for it.
    const { buffer, hasMissingLinks } = await converted.resolve(source.checksumSha256, () => convert(source));
    requireCurrent(scope);
    // A Node buffer can be a view into a larger block of memory. Copying it gives an ArrayBuffer
    // that holds exactly the bytes of the PDF.
    return { buffer: new Uint8Array(buffer).buffer, hasMissingLinks };
  };
}
