/**
 * Handles "magic-erase:submit", which removes the masked area from an image. The server reads source and mask from the
 * asset store.
 */

import type { AiSubmitResult, MagicEraseRequest, RefusedSubmit } from '../../../../shared/channels/ai.ts';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import { filledTextsOf, isRecord, type LooseRecord, textOf } from '../../../../shared/records/looseValues.ts';
import { prepareServerAsset, unpreparedCodeOf } from '../images/serverReadableAssets.ts';
import { magicEraseJobs } from '../jobs/watching/singleImageJobs.ts';
import { factsOf, failedSubmit, type JobPayload, type JobTransport, submitJob } from './jobSubmit.ts';
import { type RequestAccount, withAccountOf } from './requestAccount.ts';
import { isMaskReadFailure, isPreparedSourceReadFailure } from './sourceReadFailure.ts';
import type { SubmitHost } from './submitHost.ts';
import { hasValidScope, TEAM_SCOPE_REFUSAL, teamFieldsOf } from './teamRequest.ts';

/**
 * These are the three ids that the job payload can't go without. preparePictures may return them
 * with gaps, and isWhole is the check that turns the partial record into this type.
 */
interface ErasePictures {
  /** The image on the board. */
  sourceAssetId: string;
  /** The image that the provider gets, which is often the same. */
  preparedSourceAssetId: string;
  maskAssetId: string;
}

/**
 * LooseRecord leaves room for the optional fields that buildPayload copies from the request.
 */
type MagicErasePayload = JobPayload & ErasePictures & LooseRecord;

const NAME = 'magic-erase:submit';
/**
 * Applies when the request has no usable number. An explicit null means 0 and does not lead here.
 */
const DEFAULT_DILATE_PIXELS = 10;

/**
 * The submit runs in a fixed order: check the scope, the server and the team ids, get all pictures
 * into the asset store, then build the payload and hand it to submitJob. Everything refused before
 * submitJob is marked notAccepted, because no job was sent yet.
 */
export function createMagicEraseSubmit(host: SubmitHost) {
  const { session, server, assets } = host;

  return (request: MagicEraseRequest): Promise<AiSubmitResult> =>
    withAccountOf(request, session, async (account) => {
      if (!hasValidScope(request, account.userId)) return TEAM_SCOPE_REFUSAL;
      if (!server.isConfigured()) {
        return refused('paid_ai_server_not_configured', 'Magic Erase needs the paid AI server URL.');
      }
      const { sourceAssetId, preparedSourceAssetId, maskAssetId } = request;
      // A team request must name all three assets itself. Other requests may leave ids out,
      // because preparePictures also passes on the image data of the prepared source and the mask.
      const isNamed = [sourceAssetId, preparedSourceAssetId, maskAssetId].every((id) => textOf(id));
      if (request.teamScope && !isNamed) return refused('team_magic_erase_asset_required');
      let pictures: Partial<ErasePictures>;
      try {
        pictures = await preparePictures(request, account);
      } catch (error) {
        // The account may have changed while the pictures were being prepared. This check comes
        // first so that the user gets the answer for a changed account instead of an error about
        // assets.
        account.assertCurrent();
        console.warn(`[${NAME}] server asset materialize failed:`, factsOf(error));
        const message = messageOf(error) || 'Magic Erase needs server-readable source and mask assets.';
        return refused(unpreparedCodeOf(error, 'magic_erase_asset_not_server_readable'), message);
      }
      if (!isWhole(pictures)) {
        // Only one gap is reported, the source before the mask. If both are absent, the code is
        // missing_source_asset.
        const missing = pictures.preparedSourceAssetId ? 'missing_mask_asset' : 'missing_source_asset';
        return refused(missing, 'Magic Erase needs both a source image and a mask.');
      }
      const payload = buildPayload(request, pictures, account);
      const submitted = await submitJob(transportOf(request, account), payload, account, host);
      // Every other kind already carries its finished answer. Only a failure needs the error text
      // and the fallback message of this tool.
      if (submitted.kind !== 'failed') return submitted.answer;
      const error = messageOf(submitted.error) || 'magic_erase_submit_failed';
      return failedSubmit(submitted, { error, message: 'Magic Erase failed.' });
    });

  // Prepares up to three pictures one after the other and returns their ids, with undefined for
  // those that could not be had. The caller has to check the result with isWhole.
  async function preparePictures(request: MagicEraseRequest, account: RequestAccount): Promise<Partial<ErasePictures>> {
    const { teamScope, sourceBase64, preparedSourceMime, originalSourceMime } = request;
    const prepare = (log: string, picture: { assetId?: string | null; base64?: string; mime?: string }) => {
      // Without a team scope this stays empty. With one, it names the board and the error code to
      // use for an asset that is missing.
      const team = teamScope && { boardId: teamScope.boardId, missingAsset: 'team_magic_erase_asset_required' };
      return prepareServerAsset(assets, account, { ...picture, team, log: `[magic-erase:${log}:submit] asset` });
    };
    // The board image is prepared separately only if it differs from the provider's image. No
    // image data is passed for it, because sourceBase64 goes with the prepared source below.
    const source = hasOwnSource(request)
      ? await prepare('source', { assetId: request.sourceAssetId, mime: originalSourceMime })
      : null;
    const assetId = preparedSourceIdOf(request);
    const prepared = await prepare('prepared-source', { assetId, base64: sourceBase64, mime: preparedSourceMime });
    const { maskAssetId, maskBase64, maskMime } = request;
    const mask = await prepare('mask', { assetId: maskAssetId, base64: maskBase64, mime: maskMime });
    // Without a separate board image, the prepared one fills both source fields. With source "a"
    // and no prepared id, both fields get the id that was prepared for "a".
    return {
      sourceAssetId: source ?? prepared ?? undefined,
      preparedSourceAssetId: prepared ?? undefined,
      maskAssetId: mask ?? undefined,
    };
  }

  function transportOf(request: MagicEraseRequest, account: RequestAccount): JobTransport<MagicErasePayload> {
    // Passes no asset id, so that the image data is stored again instead of reusing the asset that
    // the server could not read.
    const saveAnew = (picture: { base64?: string; mime?: string }, log: string) =>
      prepareServerAsset(assets, account, { ...picture, log: `[magic-erase:${log}:fallback:submit] asset` });
    return {
      name: NAME,
      kind: magicEraseJobs,
      route: 'magic-erase',
      // Returns a payload with a newly stored picture, or null if the request has no image data
      // for the picture that failed. The given payload is copied and not changed.
      async replaceUnreadable(payload, error) {
        const { sourceBase64, preparedSourceMime, maskBase64, maskMime } = request;
        // This branch writes one new id to both source fields, so it is limited to requests in
        // which the board image and the provider's image are the same. With two different images
        // it would lose the reference to the board image.
        if (sourceBase64 && !hasOwnSource(request) && isPreparedSourceReadFailure(error)) {
          const id = await saveAnew({ base64: sourceBase64, mime: preparedSourceMime }, 'prepared-source');
          return id ? { ...payload, sourceAssetId: id, preparedSourceAssetId: id } : null;
        }
        if (!maskBase64 || !isMaskReadFailure(error)) return null;
        const maskAssetId = await saveAnew({ base64: maskBase64, mime: maskMime }, 'mask');
        return maskAssetId ? { ...payload, maskAssetId } : null;
      },
    };
  }
}

/**
 * A request without a prepared id sends the board image itself to the provider.
 */
function preparedSourceIdOf({ preparedSourceAssetId, sourceAssetId }: MagicEraseRequest): string {
  return textOf(preparedSourceAssetId) || textOf(sourceAssetId);
}

/** Returns whether the provider gets a different image than the one on the board. */
function hasOwnSource(request: MagicEraseRequest): boolean {
  // Source "a" with prepared "b" gives true. Source "a" without a prepared id gives false, because
  // the prepared id then falls back to "a". An empty source id also gives false.
  const sourceAssetId = textOf(request.sourceAssetId);
  return sourceAssetId !== '' && sourceAssetId !== preparedSourceIdOf(request);
}

function isWhole(pictures: Partial<ErasePictures>): pictures is ErasePictures {
  // An empty id counts as missing, the same as undefined.
  return Boolean(pictures.sourceAssetId && pictures.preparedSourceAssetId && pictures.maskAssetId);
}

function buildPayload(request: MagicEraseRequest, pictures: ErasePictures, account: RequestAccount): MagicErasePayload {
  const { sourceAssetId, preparedSourceAssetId } = pictures;
  // The default type also stands in below for the types of the original and the prepared source,
  // if the request leaves those empty.
  const { sourceMime = 'image/png', dilatePixels, regions } = request;
  // null becomes 0, while undefined becomes NaN and so ends as the default of 10. A value of 4.6
  // is rounded to 5.
  const pixels = dilatePixels === null ? 0 : Number(dilatePixels ?? Number.NaN);
  const { dimensions, maskDimensions, originalDimensions, providerImageSize } = request;
  // The owner and the account scope come after the spreads, so that fields copied from the request
  // can't replace them. The original source id stays undefined if both source ids are equal and
  // the request names none. Sizes that are not records are left out.
  return {
    ...teamFieldsOf(request),
    ...filledTextsOf(request, 'jobId', 'tempTaskId', 'originalSourceNodeId', 'sourceNodeId', 'boardId'),
    ...pictures,
    ownerUserId: account.userId,
    expectedAccountScope: account.scope,
    originalSourceAssetId:
      textOf(request.originalSourceAssetId) || (sourceAssetId === preparedSourceAssetId ? undefined : sourceAssetId),
    modelId: request.modelId || 'flux-pro-v1-erase',
    sizeMode: request.sizeMode || 'standard',
    outputFormat: request.outputFormat || 'png',
    dilatePixels: Number.isFinite(pixels) ? Math.round(pixels) : DEFAULT_DILATE_PIXELS,
    ...Object.fromEntries(
      Object.entries({ dimensions, maskDimensions, originalDimensions, providerImageSize }).filter(([, size]) =>
        isRecord(size),
      ),
    ),
    originalSourceMime: request.originalSourceMime || sourceMime,
    preparedSourceMime: request.preparedSourceMime || sourceMime,
    outputWasDownscaled: request.outputWasDownscaled === true,
    regions: Array.isArray(regions) ? regions : undefined,
  };
}

/**
 * Used only before submitJob is called, which is why notAccepted can be fixed to true. Without a
 * message, the field is left out entirely.
 */
function refused(error: string, message?: string): RefusedSubmit {
  return { success: false, error, ...(message && { message }), serverBacked: true, notAccepted: true };
}
