/**
 * Sends an image edit to the server. The images are resized for the model, uploaded, and marked as in use until the
 * submit has ended.
 */

import type { AiSubmitResult, RefusedSubmit } from '../../../../shared/channels/ai.ts';
import { codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import { recordOf } from '../../../../shared/records/looseValues.ts';
import type { ImageEditContext } from '../images/imageEditContext.ts';
import {
  type PreparedReferenceImage,
  type PreparedSourceAsset,
  savePreparedReferenceAssets,
  savePreparedSourceAsset,
} from '../images/preparedAssets.ts';
import { prepareProviderInputs } from '../images/providerInput/providerInputs.ts';
import { assertReferenceLimits } from '../images/referenceLimits.ts';
import { prepareServerAsset, unpreparedCodeOf } from '../images/serverReadableAssets.ts';
import { imageEditJobs } from '../jobs/watching/imageEditJobs.ts';
import {
  buildServerPayload,
  type ImageEditPayload,
  isSupported,
  type PreparedInputs,
  providerVariantOf,
  refuseForRoute,
} from './imageEditPayload.ts';
import { factsOf, failedSubmit, type JobTransport, submitJob } from './jobSubmit.ts';
import type { SubmitHost } from './submitHost.ts';

/**
 * Names the job transport and starts the log lines for both routes, GPT included.
 */
const NAME = 'gemini-image:submit';

export type GeminiImageServerBridge = ReturnType<typeof createGeminiImageServerBridge>;

/** Both functions return null for a request that no server route accepts. */
export function createGeminiImageServerBridge(host: SubmitHost) {
  const { server, assets, markers } = host;

  // The checks that need no upload run first. Then the pictures are prepared, the job is
  // submitted, and the markers are released. Refusals made before submitJob are returned with
  // `notAccepted`, because no job has been requested by then.
  async function submitImageEdit(context: ImageEditContext, isGpt: boolean): Promise<AiSubmitResult | null> {
    const { account, feature } = context;
    const refusal = refuseForRoute(context, isGpt);
    if (refusal) return refused(refusal.error, refusal.message);
    const { configured, envName } = server.getConfigurationSummary();
    const supported = isSupported(context);
    if (!configured || !supported) {
      // A request that names no variant counts as Vertex AI and is refused here. GPT models have
      // the variant null, so they get null and the caller decides what to do.
      if (providerVariantOf(context) !== 'vertex-ai') return null;
      const message = 'Vertex AI Gemini image generation requires the configured route of the paid AI server.';
      const details = { configured, supported, envName };
      return refused('vertex_ai_requires_server_backed_gemini_image', message, details);
    }
    try {
      // Checks the references as requested, before anything is uploaded. preparePictures checks
      // again, because it counts the references that were really saved.
      assertReferenceLimits(feature, context.references, context.img2imgEdit);
    } catch (error) {
      return refusedFor(error, 'too_many_reference_images');
    }
    const sourceAssetId = feature === 'textToImage' ? null : await prepareOriginalSource(context);
    // Only text-to-image may go on without a source. For other features, null means that the
    // context names no asset or that prepareServerAsset returned none.
    if (!sourceAssetId && feature !== 'textToImage') {
      return refused('missing_source_asset', 'Gemini image generation needs a source asset.');
    }

    let inputs: PreparedInputs;
    try {
      inputs = await preparePictures(context, sourceAssetId, isGpt);
    } catch (error) {
      // An account change must win over the refusal below, so it is checked before the error is
      // converted.
      account.assertCurrent();
      const kind = feature === 'textToImage' ? 'reference' : 'source';
      return refusedFor(error, `prepared_${kind}_asset_not_server_readable`);
    }
    // Uses the context inside `inputs`, which is the one fitted for the model, and not the
    // `context` parameter.
    const payload = buildServerPayload(inputs);
    const submitted = await submitJob(transportOf(isGpt), payload, account, host);
    // Keep the images if the server may have a job that uses them.
    if (submitted.kind !== 'failed' || submitted.serverJob !== 'unknown') await releaseReferences(inputs);
    // Comes after the release, so that an account change noticed here cannot prevent the cleanup
    // from being scheduled.
    account.assertCurrent();
    if (submitted.kind !== 'failed') {
      // Only an accepted answer gets the prepared pictures. A recovered one, found by the status
      // check after an error, is returned unchanged.
      return submitted.kind === 'accepted' ? withPreparedPictures(submitted.answer, inputs) : submitted.answer;
    }
    const { error, serverJob } = submitted;
    // The error field takes the code of the error first, then its message, then this fixed text.
    const fallback = messageOf(error) || 'gemini_image_submit_failed';
    const failure = failedSubmit(submitted, { error: fallback, message: 'Image generation failed.' });
    // If the submit timed out and the status check then failed with 500, `serverJob` is "unknown"
    // and this is true. It is false for "none" and "unheard".
    return { ...failure, acceptanceUnknown: serverJob === 'unknown' };
  }

  async function preparePictures(
    context: ImageEditContext,
    sourceAssetId: string | null,
    isGpt: boolean,
  ): Promise<PreparedInputs> {
    const { account, feature } = context;
    // Declared outside the `try` and filled in place by savePreparedReferenceAssets. If saving
    // stops halfway, the `catch` can still release the references that are already in the list.
    const references: PreparedReferenceImage[] = [];
    let source: PreparedSourceAsset | null = null;
    try {
      const fitted = await prepareProviderInputs(context, isGpt);
      account.assertCurrent();
      // The version must be the number 2; the string "2" does not count.
      const preserveBytes = isGpt || recordOf(fitted.requestPolicy.materialVisualizer).version === 2;
      if (feature !== 'textToImage') source = await savePreparedSourceAsset(assets, fitted, { preserveBytes });
      await savePreparedReferenceAssets({ assets, markers }, fitted, references);
      assertReferenceLimits(feature, references, fitted.img2imgEdit);
      return { context: fitted, sourceAssetId, source, references };
    } catch (error) {
      account.assertCurrent();
      console.error(`[${NAME}] prepared asset materialize failed:`, factsOf(error));
      // Passes the original context, because `fitted` exists only inside the `try` and may never
      // have been made.
      await releaseReferences({ context, sourceAssetId, source, references });
      throw error;
    }
  }

  // Both routes share one job kind and differ only in `route`. There is no `replaceUnreadable`, so
  // submitJob never sends a second request with other images.
  function transportOf(isGpt: boolean): JobTransport<ImageEditPayload> {
    return {
      name: NAME,
      kind: imageEditJobs,
      bindsTeamAnswer: true,
      route: isGpt ? 'gpt-image-2.5' : 'gemini-image',
    };
  }

  /** Returns the image from the board, to which the history and recipes refer. */
  async function prepareOriginalSource(context: ImageEditContext): Promise<string | null> {
    const { account, sourceAssetId: assetId, sourceMime: mime, teamScope } = context;
    if (!assetId) return null;
    const team = teamScope && { boardId: teamScope.boardId, missingAsset: 'missing_source_asset' };
    const log = `[${NAME}] source asset`;
    return prepareServerAsset(assets, account, { assetId, mime, team, log, isOptional: true });
  }

  /** Logs errors instead of throwing, so that the result of the submit stays the same. */
  async function releaseReferences({ context, sourceAssetId, source, references }: PreparedInputs): Promise<void> {
    const { account, feature, jobId, tempTaskId, boardId, teamScope } = context;
    // For a team, the prepared source is listed with the references and nothing is excluded. For a
    // personal board only the references are listed, and both the board's image and the prepared
    // source are excluded from the cleanup.
    const answer = await markers.schedulePreSubmitPreparedReferenceCleanup({
      jobId,
      tempTaskId,
      feature,
      boardId,
      userId: account.userId,
      expectedAccountScope: account.scope,
      ownerScope: teamScope?.ownerScope,
      preparedReferenceImages: teamScope ? [...references, source] : references,
      excludedAssetIds: teamScope ? [] : [sourceAssetId, source?.assetId],
    });
    if (answer.ok) return;
    const { reason, message } = answer;
    console.warn(`[${NAME}] pre-submit prepared ref cleanup scheduling incomplete:`, { jobId, reason, message });
  }

  return Object.freeze({
    // The flag is fixed by the function that is called, not read from the model. refuseForRoute
    // then refuses a model that does not fit the route.
    handleGeminiImageServerSubmit: (context: ImageEditContext) => submitImageEdit(context, false),
    handleGptImage25ServerSubmit: (context: ImageEditContext) => submitImageEdit(context, true),
  });
}

/**
 * An answer of the kind "accepted" can still have `success: false`, if the server replied with a
 * refusal. It is passed on without pictures.
 */
function withPreparedPictures(answer: AiSubmitResult, { context, source, references }: PreparedInputs): AiSubmitResult {
  if (!answer.success) return answer;
  return {
    ...answer,
    preparedSourceAssetId: source?.assetId ?? null,
    preparedSourceMime: source?.mime ?? context.preparedSourceMime ?? context.sourceMime ?? null,
    preparedReferenceImages: references,
  };
}

function refusedFor(error: unknown, fallback: string): RefusedSubmit {
  const message = messageOf(error) || 'Gemini image generation needs server-readable input images.';
  // The code of the error goes before the fallback, so the window sees the specific reason when
  // there is one.
  return refused(unpreparedCodeOf(error, codeOf(error) ?? fallback), message, (error as { details?: unknown }).details);
}

/**
 * Leaves out an empty message and null details, so that the window does not receive blank fields.
 */
function refused(error: string, message?: string, details?: unknown): RefusedSubmit {
  return {
    success: false,
    error,
    serverBacked: true,
    notAccepted: true,
    ...(message && { message }),
    ...(details !== undefined && details !== null && { details }),
  };
}
