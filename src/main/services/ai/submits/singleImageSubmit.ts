/**
 * Handles "bg-remove:submit" and "upscale:submit", which process one image of a board. The server reads the image from
 * the asset store.
 */

import type { AiRoute } from '../../../../shared/ai/aiJobTable.ts';
import { normalizeUpscaleOptionId } from '../../../../shared/ai/upscalePolicy.ts';
import type { AiSubmitResult, ImageRequest, RefusedSubmit, UpscaleRequest } from '../../../../shared/channels/ai.ts';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import { filledTextsOf, textOf } from '../../../../shared/records/looseValues.ts';
import { orientedSizeOf } from '../images/pictures.ts';
import { pictureBytes, prepareServerAsset, unpreparedCodeOf } from '../images/serverReadableAssets.ts';
import type { JobKind } from '../jobs/watching/jobKind.ts';
import { bgRemoveJobs, upscaleJobs } from '../jobs/watching/singleImageJobs.ts';
import { factsOf, failedSubmit, type JobPayload, type JobTransport, submitJob } from './jobSubmit.ts';
import { type RequestAccount, withAccountOf } from './requestAccount.ts';
import { isSourceReadFailure } from './sourceReadFailure.ts';
import type { SubmitHost } from './submitHost.ts';
import { hasValidScope, TEAM_SCOPE_REFUSAL, teamFieldsOf } from './teamRequest.ts';

/**
 * These are the fields that both tools can send. Only the source asset is required here.
 */
interface SingleImagePayload extends JobPayload {
  sourceAssetId: string;
  sourceNodeId?: string;
  modelId?: string;
  optionId?: string;
  dimensions?: unknown;
}

/**
 * Describes what differs between the two tools. The flow itself is shared in
 * createSingleImageSubmit.
 */
interface SingleImageJob<Request> {
  name: string;
  kind: JobKind;
  product: string;
  /** The product name for messages about the image. */
  sourceProduct: string;
  failure: string;
  /**
   * The error code for a team request whose source asset is missing.
   */
  teamSourceRequired: string;
  route: AiRoute;
  /**
   * Returns the image data of the request, which each tool keeps in a different field. The first
   * upload and the replacement of an unreadable asset both use it.
   */
  pixels(request: Request): string | undefined;
  /**
   * Returns the payload fields that only this tool has. It may be asynchronous, because one tool
   * has to measure the image first.
   */
  options(request: Request): Partial<SingleImagePayload> | Promise<Partial<SingleImagePayload>>;
}

/**
 * Leaves out sourceBase64, so that shared code has to get the image data through job.pixels.
 */
type SourceRequest = Omit<ImageRequest, 'sourceBase64'>;

export function createBgRemoveSubmit(host: SubmitHost) {
  return createSingleImageSubmit<ImageRequest>(host, {
    name: 'bg-remove:submit',
    kind: bgRemoveJobs,
    product: 'BG Remover',
    sourceProduct: 'ZA Ruzurar Uda',
    failure: 'bg_remove_submit_failed',
    teamSourceRequired: 'team_bg_remove_source_required',
    route: 'bg-remove',
    pixels: ({ sourceBase64 }) => sourceBase64,
    // The size is measured from the image data and left out if there is none. The model is named
    // only for team requests.
    async options({ sourceBase64, teamScope }) {
      const picture = await pictureBytes(sourceBase64);
      const dimensions = picture && (await orientedSizeOf(picture));
      return { ...(dimensions && { dimensions }), ...(teamScope && { modelId: 'bria-background-remove' }) };
    },
  });
}

export function createUpscaleSubmit(host: SubmitHost) {
  return createSingleImageSubmit<UpscaleRequest>(host, {
    name: 'upscaler:submit',
    kind: upscaleJobs,
    product: 'Upscaler',
    sourceProduct: 'Upscaler',
    failure: 'upscaler_submit_failed',
    teamSourceRequired: 'team_upscaler_source_required',
    route: 'upscaler',
    pixels: ({ sourceDataUrl }) => sourceDataUrl,
    // Takes the size from the request as it is, unlike the background removal, which measures it.
    options: ({ modelId, optionId, dimensions }) => ({
      modelId: textOf(modelId),
      // The server may know options that this version does not.
      optionId: normalizeUpscaleOptionId(optionId) ?? optionId,
      dimensions,
    }),
  });
}

/**
 * Creates the submit function for one tool: check the scope and the server, collect the options,
 * get the source into the asset store, then submit the job and convert a failure to an answer.
 */
function createSingleImageSubmit<Request extends SourceRequest>(host: SubmitHost, job: SingleImageJob<Request>) {
  const { session, server, assets } = host;
  const log = `[${job.name}] source asset`;

  return (request: Request): Promise<AiSubmitResult> =>
    withAccountOf(request, session, async (account) => {
      if (!hasValidScope(request, account.userId)) return TEAM_SCOPE_REFUSAL;
      if (!server.isConfigured()) {
        const message = `${job.product} requires the paid AI server.`;
        // Overrides the true that refused sets, because no server is configured that could stand
        // behind the answer.
        return { ...refused('paid_ai_server_not_configured', message), serverBacked: false };
      }
      const options = await job.options(request);
      let sourceAssetId: string | null;
      try {
        sourceAssetId = await prepareSource(request, account);
      } catch (error) {
        // If the account changed during the upload, the request has to end with that answer and
        // not with an asset error.
        account.assertCurrent();
        console.warn(`[${job.name}] server source materialize failed:`, factsOf(error));
        const message = messageOf(error) || `${job.sourceProduct} needs a server-readable source asset.`;
        return refused(unpreparedCodeOf(error, 'source_asset_not_server_readable'), message);
      }
      // Preparing can also end without an error and without an id, which is a different refusal
      // than a failed upload.
      if (!sourceAssetId) return refused('missing_source_asset', `${job.sourceProduct} needs a source asset.`);

      // The order matters: the owner, the account scope and the prepared asset id come last, so
      // that neither team fields nor options can replace them.
      const payload = {
        ...teamFieldsOf(request),
        ...options,
        ...filledTextsOf(request, 'jobId', 'tempTaskId', 'sourceNodeId', 'boardId'),
        ownerUserId: account.userId,
        expectedAccountScope: account.scope,
        sourceAssetId,
      };
      const submitted = await submitJob(transportOf(request, account), payload, account, host);
      // Only a failure still needs a text. If the error has no message, the tool's own failure
      // code is used.
      if (submitted.kind !== 'failed') return submitted.answer;
      const error = messageOf(submitted.error) || job.failure;
      return failedSubmit(submitted, { error, message: `${job.product} failed.` });
    });

  // Passes on the asset id together with the image data, and the team's board if there is one.
  function prepareSource(request: Request, account: RequestAccount): Promise<string | null> {
    const { sourceAssetId: assetId, sourceMime: mime, teamScope } = request;
    const team = teamScope && { boardId: teamScope.boardId, missingAsset: job.teamSourceRequired };
    return prepareServerAsset(assets, account, { assetId, base64: job.pixels(request), mime, team, log });
  }

  function transportOf(request: Request, account: RequestAccount): JobTransport<SingleImagePayload> {
    return {
      name: job.name,
      kind: job.kind,
      route: job.route,
      // Stores the image again after the server failed to read it, at most once per asset that the
      // request named. If "photo" fails and is replaced by "copy", a second failure finds that
      // "copy" is not "photo" and returns null.
      async replaceUnreadable(payload, error) {
        const base64 = job.pixels(request);
        const isOwnAsset = payload.sourceAssetId === textOf(request.sourceAssetId);
        if (!base64 || !isOwnAsset || !isSourceReadFailure(error)) return null;
        const sourceAssetId = await prepareServerAsset(assets, account, { base64, mime: request.sourceMime, log });
        // Getting the same id back would only repeat the failure, so it counts as no replacement.
        return sourceAssetId && sourceAssetId !== payload.sourceAssetId ? { ...payload, sourceAssetId } : null;
      },
    };
  }
}

/**
 * For refusals before submitJob runs, when no job can exist yet.
 */
function refused(error: string, message: string): RefusedSubmit {
  return { success: false, error, message, serverBacked: true, notAccepted: true };
}
